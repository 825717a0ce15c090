// Hosts that belong to whoever runs the services. A build for real ones defines these names.
#pragma once

#ifndef ZELVIK_WEB_HOST // the cloud service's web application
#define ZELVIK_WEB_HOST "app.zelvik.example"
#endif

#ifndef ZELVIK_OPENROUTER_HOST // the backend "openrouter"
#define ZELVIK_OPENROUTER_HOST "openrouter.example"
#endif

#ifndef ZELVIK_OPENCODE_GO_HOST // the backend "opencode-go"
#define ZELVIK_OPENCODE_GO_HOST "opencode-go.example"
#endif
