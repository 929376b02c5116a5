import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

export default defineConfig(({ command }) => ({
  base: './',
  // The texts lie beside the frontend, because the backend reads them too.
  server: { fs: { allow: ['..'] } },
  json: { stringify: true, namedExports: false },
  resolve: {
    alias: {
      'react-aria/private/utils/runAfterKeyboard': fileURLToPath(
        new URL('src/components/atOnce.ts', import.meta.url),
      ),
    },
  },
  build: {
    target: 'chrome102',
    // Its polyfill would need `fetch`, which the program's own scheme does not offer.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 700,
    rollupOptions: {
      // A file for each icon, or for each small piece that windows share, would cost every window time to open.
      output: {
        manualChunks: (id) => (id.includes('lucide-react') ? 'icons' : undefined),
        experimentalMinChunkSize: 20_000,
      },
      // "use client" in a library means something to servers only.
      onwarn: (warning, warn) => warning.code === 'MODULE_LEVEL_DIRECTIVE' || warn(warning),
    },
  },
  plugins: [
    {
      // The page that waits for the next window fetches its code ahead, whichever it will be: `fetchWindows`.
      name: 'code-of-windows',
      apply: () => command === 'build',
      transformIndexHtml: {
        order: 'post',
        handler(html, { bundle = {} }) {
          const files = new Set<string>();
          const add = (file: string) => {
            const chunk = bundle[file];
            if (files.has(file) || chunk?.type !== 'chunk') return;
            files.add(file);
            chunk.viteMetadata?.importedCss.forEach((css) => files.add(css));
            chunk.imports.forEach(add);
          };
          for (const [file, chunk] of Object.entries(bundle))
            if (
              chunk.type === 'chunk' &&
              /((?<!Main)Window|Page|parts)\.tsx$/.test(chunk.facadeModuleId ?? '')
            )
              add(file);
          const links = [...files]
            .filter((file) => !html.includes(file))
            .map((file) =>
              file.endsWith('.css')
                ? `<link rel="preload" as="style" crossorigin href="./${file}">`
                : `<link rel="modulepreload" crossorigin href="./${file}">`,
            );
          return html.replace('</body>', `<template id="windows">${links.join('')}</template></body>`);
        },
      },
    },
    {
      // In the browser there is no backend behind `window.kq`: the dev server puts a played one there.
      name: 'played-backend',
      apply: () => command === 'serve',
      transformIndexHtml: (html) =>
        html
          .replace(/<meta\s+http-equiv="Content-Security-Policy"[^>]*>/, '')
          .replace('<script type="module"', '<script type="module" src="/dev/backend.ts"></script>\n    $&'),
    },
  ],
  test: {
    environment: 'node',
    include: ['src/**/*.test.ts', 'tests/**/*.test.ts'],
    setupFiles: 'dev/patience.ts',
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
}));
