#pragma once

#include <QString>

// Where content pages are asked for. Main thread only.

// Whether the setting "CMSPre" is a true number.
bool usesPreReleaseContent();
QString contentServiceUrl();
