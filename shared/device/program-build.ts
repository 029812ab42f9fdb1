import type { BuildOptions } from "esbuild";

/**
 * How a program for Node.js is built: as one file with the packages that it always needs, since Node.js takes long to find
 * and read their hundreds of files. What is `external` it finds in the checkout.
 */
export const programBuild = {
  bundle: true,
  platform: "node",
  format: "esm",
  target: "node20",
  logLevel: "warning",
  // For packages of the older kind.
  banner: {
    js: 'const require = process.getBuiltinModule("node:module").createRequire(import.meta.url);',
  },
  plugins: [
    {
      name: "zod in English",
      setup: ({ onLoad }) =>
        onLoad({ filter: /zod\/v4\/locales\/index\.js$/ }, () => ({ contents: "export {};" })),
    },
  ],
} satisfies BuildOptions;
