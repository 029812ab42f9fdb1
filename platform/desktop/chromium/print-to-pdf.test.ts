/*
 * Prints small documents with a real browser and looks for the outcome in the bytes of the PDF.
 */
import { expect, test } from "vitest";
import { printToPdf } from "./print-to-pdf.ts";

const options = { printBackground: true, preferCSSPageSize: true, readyWithinMs: 60_000 };

test("prints what the scripts of a document have written, in its own page size", async () => {
  const page = '<p style="break-after: page">Page</p>';
  const html = `<style>@page { size: 300pt 200pt }</style>
    <script>alert("Ready?"); document.write(\`${page}\`.repeat(3))</script>`;
  // Latin-1 makes one character of each byte, so the binary parts of the PDF do no harm to the
  // search.
  const pdf = Buffer.from(await printToPdf(html, options)).toString("latin1");
  // The \b leaves out "/Type /Pages", the node that holds the pages together.
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(3);
  expect(pdf).toContain("/MediaBox [0 0 300 ");
});

test("gives up a document that does not get ready", async () => {
  const printing = printToPdf("<script>for (;;);</script>", { ...options, readyWithinMs: 100 });
  await expect(printing).rejects.toThrow("not ready to print after 0.1 seconds");
});
