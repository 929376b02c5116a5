# Builds the frontend if its sources have changed. The built files become part of the program, as the library
# `kq_frontend`.

set(ui ${CMAKE_SOURCE_DIR}/ui)
set(output ${CMAKE_BINARY_DIR}/frontend)
file(GLOB_RECURSE ui_sources CONFIGURE_DEPENDS ${ui}/src/* ${ui}/public/* ${CMAKE_SOURCE_DIR}/locales/*
    ${CMAKE_SOURCE_DIR}/src/features/plugins/pages/*)
list(APPEND ui_sources ${ui}/index.html ${ui}/vite.config.ts ${ui}/tsconfig.json)

set(installed ${ui}/node_modules/.package-lock.json)
add_custom_command(OUTPUT ${installed}
    DEPENDS ${ui}/package.json ${ui}/package-lock.json
    WORKING_DIRECTORY ${ui}
    COMMAND npm ci --no-audit --no-fund --loglevel=error
    COMMAND ${CMAKE_COMMAND} -E touch ${installed}
    VERBATIM)
add_custom_command(OUTPUT ${output}/files.S
    DEPENDS ${installed} ${ui_sources} ${CMAKE_SOURCE_DIR}/scripts/embed.mjs ${CMAKE_SOURCE_DIR}/scripts/speak.mjs
    WORKING_DIRECTORY ${ui}
    COMMAND npm run build --silent -- --outDir ${output}/dist --emptyOutDir --logLevel warn
    COMMAND node ${CMAKE_SOURCE_DIR}/scripts/speak.mjs ${output}/soundpacks
    COMMAND node ${CMAKE_SOURCE_DIR}/scripts/embed.mjs ${output}/files.S ${output}/dist
            ${output}/soundpacks=/soundpacks ${CMAKE_SOURCE_DIR}/src/features/plugins/pages=/plugin-pages
    VERBATIM)

add_library(kq_frontend OBJECT ${output}/files.S)
