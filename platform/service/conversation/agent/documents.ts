export function page(title: string, style: string, body: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${title}</title>
<style>body { margin: 0; font-family: sans-serif } ${style}</style>
</head>
<body>
${body}
</body>
</html>
`;
}

/** One document of each shape that an agent makes. */
export const sampleDocuments = [
  {
    path: "deck.html",
    content: page(
      "Deck",
      ".slide { width: 1280px; height: 720px; display: grid; place-content: center }",
      [1, 2, 3].map((n) => `<section class="slide"><h1>Slide ${n}</h1></section>`).join("\n"),
    ),
  },
  {
    path: "report.html",
    content: page(
      "Report",
      "@page { size: A4 } .page { width: 210mm; height: 297mm }",
      [1, 2].map((n) => `<section class="page"><h1>Page ${n}</h1></section>`).join("\n"),
    ),
  },
  {
    path: "share-card.html",
    content: page(
      "Share card",
      ".card { width: 1200px; height: 630px; display: grid; place-content: center }",
      '<div class="card"><h1>Share card</h1></div>',
    ),
  },
  {
    path: "landing-page.html",
    content: page(
      "Landing page",
      "header, main { max-width: 60rem; margin: auto; padding: 4rem 1rem }",
      "<header><h1>Landing page</h1></header>\n<main><p>1 2 3</p></main>",
    ),
  },
  { path: "note.md", content: "# Note\n\n- 1\n- 2\n- 3\n" },
];
