/*
 * Prints small documents with a real browser and searches the bytes of the PDF for page objects
 * and paper sizes. The last test reads no PDF: it runs a server on this machine and checks which
 * requests of the printed document arrive there, and which go to serve instead.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { findBrowser } from "#shared/device/chromium/browser-process.ts";
import { printToPdf } from "./print-to-pdf.ts";

const options = { printBackground: true, preferCSSPageSize: true, readyWithinMs: 60_000 };
const surroundings = {
  browserProgram: findBrowser(),
  reachesLoopback: true,
  serve: () => null,
};

// The alert must be answered, or the page would stand still. The timer ends within the 2 seconds
// that untilReady waits after loading, so its three paragraphs are there in time.
test("prints what the scripts of a document draw in its first second, in its own page size", async () => {
  const page = '<p style="break-after: page">Page</p>';
  const html = `<style>@page { size: 300pt 200pt }</style>
    <script>
      alert("Ready?");
      setTimeout(() => { document.body.innerHTML = \`${page}\`.repeat(3); }, 1000);
    </script>`;
  const pdf = Buffer.from(await printToPdf(html, options, surroundings)).toString("latin1");
  // The word boundary leaves out the "/Pages" object, which would otherwise count as a page too.
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(3);
  expect(pdf).toContain("/MediaBox [0 0 300 ");
});

test("prints on the paper of the system", async () => {
  // readPdf asks the locale program, which inherits this variable, and the C locale has a paper
  // height of 297 mm. So A4 is expected: 210 / 25.4 * 72 is about 595 points, where American paper
  // has 612.
  vi.stubEnv("LC_ALL", "C");
  onTestFinished(() => void vi.unstubAllEnvs());
  const pdf = Buffer.from(await printToPdf("<p>Letter</p>", options, surroundings));
  expect(pdf.toString("latin1")).toContain("/MediaBox [0 0 595");
});

test("gives up a document that does not get ready", async () => {
  // The limit covers the opening of the document, not the start of the browser, so 100 ms is
  // enough to get as far as the endless loop.
  const limited = { ...options, readyWithinMs: 100 };
  const printing = printToPdf("<script>for (;;);</script>", limited, surroundings);
  await expect(printing).rejects.toThrow("not ready to print after 0.1 seconds");
});

test("a document finds what lies beside it, and reaches no other site against its policy", async () => {
  const asked: string[] = [];
  const server = createServer(({ headers, url }, response) => {
    asked.push(`${headers.host?.split(":")[0]}${url}`);
    response.end();
  }).listen(0);
  await vi.waitFor(() => expect(server.listening).toBe(true));
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const other = `http://other.localhost:${port}`;
  // The policy stops the image and the frame of the other site. The change of location is a
  // request for the main document, which is answered with status 204 once the page is open, so it
  // stays where it is.
  const html = `<img src="a.png"><img src="/b.png?c"><img src="${other}/told"><iframe src="${other}/told"></iframe>
    <script>location = "${other}/told"</script>`;
  const url = `http://files.localhost:${port}/docs/report.html?t=1`;
  const policy = "default-src 'self' 'unsafe-inline'";
  // What serve answers never gets to the server, so b.png must be missing from the requests there.
  // With null, as for a.png, the request goes on to the address beside the document's url.
  const serve = vi.fn((url: string) =>
    url.includes("b.png") ? Promise.resolve(new Response("")) : null,
  );
  await printToPdf(html, { ...options, url, policy }, { ...surroundings, serve });
  const beside = asked.filter((address) => !address.endsWith("/favicon.ico"));
  expect(beside).toEqual(["files.localhost/docs/a.png"]);
  expect(serve).toHaveBeenCalledWith(`http://files.localhost:${port}/b.png?c`, false);
});
