import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vitest/config';

export default defineConfig(({ command }) => ({
  base: './',
  // The texts are outside of the frontend's folder, because the backend reads them, too.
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
    // The polyfill for module preloading needs `fetch`, which the program's URL scheme does not support.
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 700,
    rollupOptions: {
      // Groups modules into a few files. With a file for each icon and small component every window would
      // open more slowly.
      output: {
        manualChunks: (id) => (id.includes('lucide-react') ? 'icons' : undefined),
        experimentalMinChunkSize: 20_000,
      },
      // Libraries mark files with "use client". Only server-side rendering needs that, so the warning is
      // dropped.
      onwarn: (warning, warn) => warning.code === 'MODULE_LEVEL_DIRECTIVE' || warn(warning),
    },
  },
  plugins: [
    {
      // The preloaded page fetches the code of all windows in advance with `fetchWindows`, since any of them
      // may be opened next.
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
      // A browser has no backend at `window.kq`: the dev server provides a mock one.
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
