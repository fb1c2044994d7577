#pragma once

class QueuePlayer;
class QWidget;

// A child of `parent` that shows the player's pictures on black, of the kind that
// videoSurfaceKind() names. It may outlive the player. A player can have only one.
QWidget* makePlayerLayer(QueuePlayer& player, QWidget* parent);
