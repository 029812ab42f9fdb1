import { expect, test } from "vitest";
import { wholeRequest } from "./network-text.ts";

test("no text that a page chooses holds up the window in which secrets are looked for", () => {
  const start = performance.now();
  for (const piece of ["?pass", "&pass", '"pass', 'name="pass"\n']) {
    const text = piece.repeat(2000);
    const headers = { text };
    const url = `https://site.example/${text}`;
    wholeRequest({ method: "POST", url, requestHeaders: headers, requestBody: text });
  }
  expect(performance.now() - start).toBeLessThan(1000);
});
