// The pictures of file types: a coloured tile with a short label or a simple glyph. They are large
// enough together to be loaded only when the first one is shown.

const labels: Record<string, [color: string, label: string]> = {
  astro: ["#a34fd0", "As"],
  c: ["#5572a8", "C"],
  cmake: ["#3d7fb8", "CM"],
  cpp: ["#4a6fb3", "C+"],
  csharp: ["#7d4fb0", "C#"],
  css: ["#4466cc", "#"],
  dart: ["#2b8fa8", "Da"],
  docker: ["#2b7fc4", "Dk"],
  elixir: ["#7a5596", "Ex"],
  font: ["#b04a5f", "Aa"],
  go: ["#2389a3", "Go"],
  gradle: ["#3f7d78", "Gr"],
  graphql: ["#c43d92", "GQ"],
  html: ["#d0562f", "<>"],
  java: ["#c2603a", "Ja"],
  javascript: ["#a88612", "JS"],
  json: ["#97802b", "{}"],
  kotlin: ["#7b5bd0", "Kt"],
  less: ["#3f6296", "Le"],
  lua: ["#4a5fb8", "Lu"],
  makefile: ["#7b7f86", "Mk"],
  markdown: ["#4b82ad", "M↓"],
  nodejs: ["#4f8a46", "No"],
  npm: ["#c0403c", "np"],
  pdf: ["#cc4038", "PDF"],
  php: ["#6b74ad", "php"],
  powerpoint: ["#c8552f", "P"],
  prisma: ["#43698c", "Pr"],
  python: ["#3c75aa", "Py"],
  react: ["#2286a0", "JSX"],
  react_ts: ["#2f74c0", "TSX"],
  ruby: ["#bb3b3b", "Rb"],
  rust: ["#a85f3c", "Rs"],
  sass: ["#c4578a", "S"],
  svelte: ["#d4502b", "Sv"],
  svg: ["#b27a1e", "SVG"],
  swift: ["#d65f35", "Sw"],
  terraform: ["#6a58c8", "Tf"],
  toml: ["#8a5a44", "To"],
  typescript: ["#2f74c0", "TS"],
  vue: ["#35936a", "V"],
  word: ["#3566b8", "W"],
  xml: ["#6b8a35", "</>"],
  yaml: ["#b84a50", "Y"],
};

/** Lines on a grid of 24 units. */
const glyphs: Record<string, [color: string, path: string]> = {
  audio: [
    "#c4578a",
    "M9 17V7l8-2v10M9 17a2 2 0 1 1-4 0 2 2 0 0 1 4 0m8-2a2 2 0 1 1-4 0 2 2 0 0 1 4 0",
  ],
  certificate: ["#b27a1e", "M16 10a4 4 0 1 1-8 0 4 4 0 0 1 8 0M9.5 13.5 8.5 20l3.5-2 3.5 2-1-6.5"],
  console: ["#5b6470", "m6 8 4 4-4 4m7 0h5"],
  database: ["#8a7a2b", "M6 7c0-3 12-3 12 0s-12 3-12 0v10c0 3 12 3 12 0V7M6 12c0 3 12 3 12 0"],
  document: ["#5b7fa8", "M7 8h10M7 12h10M7 16h6"],
  file: ["#7b7f86", "M13 5H8v14h8.5V8.5zv3.5h3.5"],
  git: [
    "#cf5335",
    "M8 9v6M16 9c0 3-3 3-8 6M10 7a2 2 0 1 1-4 0 2 2 0 0 1 4 0m0 10a2 2 0 1 1-4 0 2 2 0 0 1 4 0m8-10a2 2 0 1 1-4 0 2 2 0 0 1 4 0",
  ],
  image: ["#359085", "m5 17 5-6 4 4 2-2 3 4M15.5 8h.1"],
  key: ["#a88612", "M11 12a3 3 0 1 1-6 0 3 3 0 0 1 6 0h8v3m-3-3v2"],
  lock: ["#a88612", "M7 11h10v7H7zm2 0V8c0-4 6-4 6 0v3"],
  settings: [
    "#66707c",
    "M5 8h4m4 0h6M5 16h6m4 0h4M13 8a2 2 0 1 1-4 0 2 2 0 0 1 4 0m2 8a2 2 0 1 1-4 0 2 2 0 0 1 4 0",
  ],
  table: ["#3b8a55", "M5 7h14v10H5zm0 5h14m-8-5v10"],
  tune: [
    "#8a7a2b",
    "M8 5v4m0 4v6m8-14v6m0 4v4M10 11a2 2 0 1 1-4 0 2 2 0 0 1 4 0m8 2a2 2 0 1 1-4 0 2 2 0 0 1 4 0",
  ],
  video: ["#c8552f", "m9 7 8 5-8 5z"],
  zip: ["#97802b", "M12 5v2m0 2v2m0 2v2m-2 1h4v3h-4z"],
};

/** The picture of a file type by its name, as an address for an image. */
export function fileTypeIconUrl(iconName: string): string {
  // Encoding keeps the "#" of the colours from starting a fragment, which would cut the address
  // short, and it carries signs outside ASCII such as the arrow in "M↓". Spaces are put back
  // because one character is shorter than three. A "%" in the markup itself becomes "%25", so the
  // replacement meets encoded spaces alone.
  const markup = encodeURIComponent(fileTypeMarkup(iconName)).replaceAll("%20", " ");
  return `data:image/svg+xml,${markup}`;
}

/**
 * Looks among the labels first, then among the glyphs, and ends at the glyph of a plain file, so
 * an unknown name still gets a picture.
 */
function fileTypeMarkup(iconName: string): string {
  // The test for an own key matters for names such as "constructor": a plain lookup would find the
  // inherited function, and taking it apart as a pair would throw.
  const label = Object.hasOwn(labels, iconName) ? labels[iconName] : undefined;
  if (label) {
    const [color, text] = label;
    // The index is the length of the label: "C" gets 14, "Go" 12 and "PDF" 9.5. A label of four
    // characters would find no size here, so a longer one needs another entry.
    const fontSize = [14, 14, 12, 9.5][text.length];
    return picture(
      color,
      `<text x="12" y="12.5" fill="#fff" font-family="system-ui,sans-serif" font-size="${fontSize}" font-weight="700" text-anchor="middle" dominant-baseline="central">${text.replaceAll("<", "&lt;")}</text>`,
    );
  }
  // The cast tells the compiler that the fallback entry exists; removing "file" from the glyphs
  // would break this for unknown names.
  const [color, path] = (Object.hasOwn(glyphs, iconName) ? glyphs[iconName] : glyphs.file) as [
    string,
    string,
  ];
  // The paths are stroked and not filled. The round caps also turn a tiny stroke into a dot, as
  // with "h.1" in the image glyph.
  return picture(
    color,
    `<path d="${path}" fill="none" stroke="#fff" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"/>`,
  );
}

/**
 * The namespace is required because the markup is loaded as an image document of its own. The
 * content goes in as it is, so callers escape their text first.
 */
function picture(color: string, content: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><rect x="1" y="1" width="22" height="22" rx="6" fill="${color}"/>${content}</svg>`;
}

/**
 * The empty alternative text marks the picture as decoration, and the browser's own image dragging
 * is off so that it doesn't compete with dragging what holds the picture.
 */
export function FileTypePicture({ iconName, size }: { iconName: string; size: number }) {
  return (
    <img src={fileTypeIconUrl(iconName)} width={size} height={size} alt="" draggable={false} />
  );
}
