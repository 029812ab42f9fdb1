/**
 * Finds the picture for a file by its name alone: first by the whole name, then by what follows
 * the last dot, and otherwise the general "file". Whole names come first so that "package.json"
 * becomes "nodejs" rather than "json". Keys in both tables must be lower case, because the name is
 * lowercased before the lookup.
 */
const fileIconByName: Record<string, string> = {
  dockerfile: "docker",
  "docker-compose.yml": "docker",
  "docker-compose.yaml": "docker",
  ".dockerignore": "docker",
  "package.json": "nodejs",
  "package-lock.json": "nodejs",
  ".npmrc": "npm",
  "tsconfig.json": "typescript",
  ".gitignore": "git",
  ".gitattributes": "git",
  ".gitmodules": "git",
  ".env": "tune",
  makefile: "makefile",
  "cmakelists.txt": "cmake",
  license: "certificate",
  "license.md": "certificate",
  "schema.prisma": "prisma",
};

/**
 * Written by icon for easy editing and inverted below. Extensions are separated by exactly one
 * space, and one listed under two icons would go to the later.
 */
const extensionsByIcon: Record<string, string> = {
  javascript: "js mjs cjs",
  react: "jsx",
  typescript: "ts mts cts",
  react_ts: "tsx",
  vue: "vue",
  svelte: "svelte",
  astro: "astro",
  python: "py pyw pyi",
  go: "go",
  rust: "rs",
  ruby: "rb",
  php: "php",
  java: "java",
  kotlin: "kt kts",
  swift: "swift",
  dart: "dart",
  lua: "lua",
  c: "c h",
  cpp: "cpp cc cxx hpp hh",
  csharp: "cs",
  elixir: "ex exs",
  html: "html htm",
  css: "css",
  less: "less",
  sass: "scss sass",
  json: "json jsonc json5",
  yaml: "yaml yml",
  toml: "toml",
  xml: "xml",
  graphql: "graphql gql",
  markdown: "md mdx markdown",
  pdf: "pdf",
  word: "doc docx",
  table: "xls xlsx csv tsv",
  powerpoint: "ppt pptx",
  document: "txt text log rtf",
  image: "png jpg jpeg gif bmp webp ico tif tiff avif",
  svg: "svg",
  video: "mp4 mov avi mkv webm",
  audio: "mp3 wav flac ogg m4a aac",
  font: "ttf otf woff woff2 eot",
  zip: "zip tar gz tgz rar 7z bz2 xz",
  database: "sql",
  prisma: "prisma",
  terraform: "tf tfvars",
  console: "sh bash zsh fish",
  tune: "env",
  lock: "lock",
  key: "pem key crt cert",
  settings: "ini cfg conf",
  gradle: "gradle",
  cmake: "cmake",
};

const fileIconByExtension = new Map(
  Object.entries(extensionsByIcon).flatMap(([icon, extensions]) =>
    extensions.split(" ").map((extension) => [extension, icon] as const),
  ),
);

/** The name of the picture that stands for a file of this name. */
export function fileTypeIconName(fileName: string | null | undefined): string {
  const name = (fileName ?? "").trim().toLowerCase();
  // Checking own keys keeps a file named "constructor" from finding an inherited property of the
  // object.
  if (Object.hasOwn(fileIconByName, name)) return fileIconByName[name] as string;
  const dot = name.lastIndexOf(".");
  // A dot at position 0 starts a hidden file, not an extension, so ".bashrc" gives "file", while
  // "archive.tar.gz" is looked up as "gz".
  return (dot > 0 && fileIconByExtension.get(name.slice(dot + 1))) || "file";
}
