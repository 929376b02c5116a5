import { defineConfig } from 'vitest/config';

export default defineConfig(({ command }) => ({
  base: './',
  // The texts lie beside the frontend, because the backend reads them too.
  server: { fs: { allow: ['..'] } },
  json: { stringify: true, namedExports: false },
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
      // In the browser there is no backend behind `window.kq`: the dev server puts a played one there.
      name: 'played-backend',
      apply: () => command === 'serve',
      transformIndexHtml: (html) =>
        html
          .replace(/<meta\s+http-equiv="Content-Security-Policy"[^>]*>/, '')
          .replace('<script type="module"', '<script type="module" src="/dev/backend.ts"></script>\n    $&'),
    },
  ],
  test: { environment: 'node', include: ['src/**/*.test.ts', 'tests/**/*.test.ts'] },
}));
