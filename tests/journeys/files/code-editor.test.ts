/*
 * Types into the code editor of the gallery and sets its text, file name, theme and diff from the
 * fields beside it. What the editor holds is read back from its lines or from the reported text.
 * Several steps rest on the undo history or the caret, which would be lost if a change from
 * outside made a new editor.
 */
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["Code"] });

journey("a text is edited, in the colours of each theme", async ({ gallery, expect }) => {
  const editor = gallery.getByTestId("code-editor");
  const reported = gallery.getByLabel("Reported text");
  const keywordColour = () =>
    editor.getByText("let", { exact: true }).evaluate((word) => getComputedStyle(word).color);
  await gallery.getByLabel("Text", { exact: true }).fill("let a;\nb\n");

  // A click on the short second line leaves the caret at its end, so "b" becomes "bx".
  await editor.locator(".cm-line").nth(1).click();
  await gallery.keyboard.type("x");
  await expect.poll(() => reported.textContent()).toBe("let a;\nbx\n");
  await gallery.keyboard.press("Control+s");
  await gallery.getByText("code editor: save").waitFor();

  // The editor that runs on still knows what was typed.
  expect(await keywordColour()).toBe("rgb(86, 156, 214)");
  await gallery.getByRole("button", { name: "Switch to light mode" }).click();
  await expect.poll(keywordColour).toBe("rgb(0, 0, 255)");
  await gallery.getByLabel("File name", { exact: true }).fill("run.sh");
  // Undo still takes back the "x" after a change of theme and of file name, so neither has
  // replaced the editor or its history.
  await editor.getByRole("textbox", { name: "run.sh" }).press("Control+z");
  await expect.poll(() => reported.textContent()).toBe("let a;\nb\n");

  await gallery.getByLabel("Text", { exact: true }).fill("echo done # later");
  // The words are an element of their own only if the text is coloured as a shell script, where #
  // starts a comment.
  await editor.getByText("# later", { exact: true }).waitFor();

  const sample = gallery.getByRole("region", { name: "Code" });
  await sample.getByRole("switch", { name: "Read-only" }).click();
  // Read-only turns the role from textbox to document, and the typed "x" must leave the line as it
  // was.
  await editor.getByRole("document", { name: "run.sh" }).click();
  await gallery.keyboard.type("x");
  expect(await editor.locator(".cm-line").textContent()).toBe("echo done # later");
});

journey("a text from outside leaves the caret at its word", async ({ gallery, expect }) => {
  const editor = gallery.getByTestId("code-editor");
  const lines = () => editor.locator(".cm-line").allTextContents();
  const source = gallery.getByLabel("Text", { exact: true });
  await source.fill("one\ntwo\nthree");
  await editor.locator(".cm-line").nth(1).click();
  await gallery.keyboard.type("x");
  // The caret now stands between "two" and "x".
  await gallery.keyboard.press("ArrowLeft");

  // The word moves from the second line to the third and gets text around it. The caret must go
  // with it, so "?" lands in "is two?x;".
  await source.fill("zero\none\nis twox;\nfour\nthree");
  await editor.getByRole("textbox").focus();
  await gallery.keyboard.type("?");
  expect(await lines()).toEqual(["zero", "one", "is two?x;", "four", "three"]);
  // Undo removes the "?" alone and leaves the text that came from outside.
  await gallery.keyboard.press("Control+z");
  expect(await lines()).toEqual(["zero", "one", "is twox;", "four", "three"]);

  await gallery.keyboard.press("Tab");
  expect((await lines())[2]).toBe("  is twox;");
  // Tab indents while one types, so Escape is what lets the next Tab leave the editor by the
  // keyboard.
  await gallery.keyboard.press("Escape");
  await gallery.keyboard.press("Tab");
  expect(await editor.getByRole("textbox").evaluate((box) => box === document.activeElement)).toBe(
    false,
  );
});

journey("a diff marks exactly the lines that it changes", async ({ gallery, expect }) => {
  const viewer = gallery.getByTestId("file-viewer");
  // "same" stands in the text three times, and only the line numbers of the diff tell that the
  // second and the third are the added ones.
  await gallery.getByLabel("Viewed text").fill("same\nsame\n3\n4\n5\n6\nsame\n\nend");
  await gallery
    .getByLabel("Unified diff")
    .fill("@@ -1,7 +1,9 @@\n same\n-old\n+same\n 3\n 4\n 5\n 6\n+same\n+\n end");
  await viewer.scrollIntoViewIfNeeded();

  const shown = await viewer.locator(".cm-line, .cm-diff-removed-line").evaluateAll((lines) =>
    lines.map((line) => {
      // Puts the sign before the text, so the added empty line comes out as a lone "+".
      const sign = line.matches(".cm-diff-removed-line") ? "-" : "";
      return (line.matches(".cm-diff-added-line") ? "+" : sign) + line.textContent;
    }),
  );
  expect(shown.join(" ")).toBe("same -old +same 3 4 5 6 +same + end");
});
