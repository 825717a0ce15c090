# Generates the source file with the version, commit and build time. Runs whenever the bridge is relinked.
string(TIMESTAMP date "%Y-%m-%dT%H:%M:%S" UTC)
execute_process(COMMAND date -u +%3N OUTPUT_VARIABLE milliseconds OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT milliseconds MATCHES "^[0-9][0-9][0-9]$")
    set(milliseconds 000)
endif()
execute_process(COMMAND git -C ${SOURCE} rev-parse HEAD OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE
    ERROR_QUIET)
if(NOT commit)
    set(commit unknown)
endif()
file(WRITE ${OUTPUT} "#include \"core/build_stamps.h\"

extern zelvik::BuildStamps const buildStamps;
zelvik::BuildStamps const buildStamps { \"${VERSION}\", \"${commit}\", \"${date}.${milliseconds}Z\" };
")
