import { buffer } from "node:stream/consumers";
import type { Page } from "playwright-core";
import { copyingJourney, journey } from "../journey.ts";

journey.override({ gallerySections: ["Links", "Preview", "Reply"] });
copyingJourney.override({ gallerySections: ["Document", "Reply"] });

const section = (page: Page, name: string) => page.getByRole("region", { name, exact: true });
const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());
/** As it was written: else the browser adds styles of its own. */
const markupOnClipboard = (page: Page) =>
  page.evaluate(async () => {
    const [item] = await (navigator.clipboard as UnsanitizedClipboard).read({
      unsanitized: ["text/html"],
    });
    return (await item?.getType("text/html"))?.text();
  });
interface UnsanitizedClipboard extends Clipboard {
  read(formats?: { unsanitized: string[] }): Promise<ClipboardItems>;
}

journey("marks each hit in a reply once, and one as active", async ({ gallery, expect }) => {
  const reply = section(gallery, "Reply");
  await reply.getByLabel("Word to find").fill("WORD");
  for (const [index, parent] of ["P", "STRONG", "A", "TD"].entries()) {
    await reply.getByLabel("Active hit").fill(String(index + 1));
    expect(await reply.locator("mark").count()).toBe(4);
    const active = reply.locator("[data-find-active=true]");
    expect(await active.evaluate((mark) => mark.parentElement?.tagName)).toBe(parent);
  }
});

journey("shows named characters, and unknown names as they stand", async ({ gallery }) => {
  const reply = section(gallery, "Reply");
  await reply.getByLabel("Markdown").fill("&copy; &lt;b&gt; &semi; &notin; &notes; &nothing");
  await reply.getByText("© <b> ; ∉ &notes; &nothing", { exact: true }).waitFor();
});

journey(
  "sets a text to copy in its own direction, but no code or tree",
  async ({ gallery, expect }) => {
    const reply = section(gallery, "Reply");
    /** Whether the last sign of a block stands to the left of the first. */
    const isFromRight = (block: Element) => {
      const line = block.querySelector("span")?.firstChild as Text;
      const leftOf = (index: number) => {
        const sign = new Range();
        sign.setStart(line, index);
        sign.setEnd(line, index + 1);
        return sign.getBoundingClientRect().left;
      };
      return leftOf(line.data.trimEnd().length - 1) < leftOf(0);
    };
    for (const [text, expected] of [
      ["text\nשלום John,", true],
      ["sh\n# שלום", false],
      ["text\n├─ שלום John", false],
    ] as const) {
      await reply.getByLabel("Markdown").fill(`\`\`\`${text}\n\`\`\``);
      const block = reply.locator("pre", { hasText: text.split("\n")[1] });
      expect(await block.evaluate(isFromRight)).toBe(expected);
    }
  },
);

const mixedReply = `A **bold** word and a [link](https://example.com/a)

- one
  - two
- three

| Name | | Sum |
|---|---|--:|
| A | | −5 |

- [x] Done
- [ ] Open`;

copyingJourney("a selected reply is copied without our colours", async ({ gallery, expect }) => {
  await gallery.emulateMedia({ colorScheme: "dark" });
  const reply = section(gallery, "Reply");
  const words = reply.locator("[data-selectable]");
  await reply.getByLabel("Markdown").fill(mixedReply);
  await reply.getByLabel("Word to find").fill("word");
  await words.locator("mark").waitFor();

  await words.evaluate((text) => getSelection()?.selectAllChildren(text));
  await gallery.keyboard.press("Control+c");
  const lines = ["A bold word and a link", "", "one", "two", "three", "Name\t\tSum", "A\t\t−5"];
  const text = [...lines, "", "Done", "", "Open"].join("\n");
  await expect.poll(() => clipboard(gallery)).toBe(text);
  expect(await markupOnClipboard(gallery)).toBe(
    [
      '<p>A <strong>bold</strong> word and a <a href="https://example.com/a">link</a></p>',
      '<ul dir="auto"><li>one<ul dir="auto"><li>two</li></ul></li><li>three</li></ul>',
      '<div><div><table dir="auto"><thead><tr><th>Name</th><th></th>',
      '<th style="text-align: right;">Sum</th></tr></thead><tbody><tr><td>A</td><td></td>',
      '<td style="text-align: right;">−5</td></tr></tbody></table></div></div>',
      '<ul dir="auto"><li><input type="checkbox" checked=""><div>Done</div></li>',
      '<li><input type="checkbox"><div>Open</div></li></ul>',
    ].join(""),
  );

  // From the first word of a task, behind its box.
  await words.getByText("Done").click({ clickCount: 3 });
  await gallery.keyboard.press("Control+c");
  await expect.poll(() => clipboard(gallery)).toBe("Done\n");
  expect(await markupOnClipboard(gallery)).toBe("Done");
  await words.getByText("Open").click({ modifiers: ["Shift"] });
  await gallery.keyboard.press("Control+c");
  await expect.poll(() => clipboard(gallery)).toContain("Open");
  const document = section(gallery, "Document");
  await document.getByLabel("Markdown", { exact: true }).fill("");
  await document.getByRole("textbox", { name: "Document" }).press("Control+v");
  await document.getByLabel("Reported markdown").getByText("- [x] Done\n- [ ] Open").waitFor();

  await words.getByRole("table").evaluate((table: HTMLTableElement) => {
    const [, empty] = table.rows[0]?.cells ?? [];
    if (empty) getSelection()?.setBaseAndExtent(empty, 0, table, table.childNodes.length);
  });
  await gallery.keyboard.press("Control+c");
  await expect.poll(() => clipboard(gallery)).toContain("−5");
  expect(await markupOnClipboard(gallery)).toContain("<tr><th></th><th></th><th ");
});

copyingJourney(
  "columns that somebody has typed stay apart in a copy",
  async ({ gallery, expect }) => {
    await gallery.evaluate(() => {
      const message = document.createElement("p");
      message.style.cssText = "white-space: pre-wrap; user-select: text";
      message.textContent = "Ann\t5 mg\nBob\t7 mg";
      document.body.append(message);
      getSelection()?.selectAllChildren(message);
    });
    await gallery.keyboard.press("Control+c");
    const markup = '<span style="white-space: pre-wrap;">Ann\t5 mg<br>Bob\t7 mg</span>';
    await expect.poll(() => markupOnClipboard(gallery)).toBe(markup);
  },
);

copyingJourney("copies and saves a table as CSV", async ({ gallery, expect }) => {
  const reply = section(gallery, "Reply");
  await reply
    .getByLabel("Markdown")
    .fill('| https://example.com | **b** | c |\n|-|-|-|\n| a, b | say "hi" | −5.2 |');
  const csv = 'https://example.com,b,c\r\n"a, b","say ""hi""",-5.2\r\n';
  await reply.getByText("1 row", { exact: true }).waitFor();

  await reply.getByRole("button", { name: "Copy as CSV" }).click();
  await reply.getByRole("button", { name: "Copied" }).waitFor();
  await expect.poll(() => clipboard(gallery)).toBe(csv);
  expect(await markupOnClipboard(gallery)).toContain('<td>a, b</td><td>say "hi"</td><td>-5.2</td>');

  const [download] = await Promise.all([
    gallery.waitForEvent("download"),
    reply.getByRole("button", { name: "Download as CSV" }).click(),
  ]);
  expect(download.suggestedFilename()).toBe("table-export.csv");
  expect(String(await buffer(await download.createReadStream()))).toBe(`\uFEFF${csv}`);
});

journey("opens what a link names, and no script", async ({ gallery, context, expect }) => {
  await context.route("https://example.com/**", (route) => route.fulfill({ body: "Outside" }));
  const links = section(gallery, "Links");
  const log = gallery.getByRole("log");
  const file = links.getByRole("link", { name: "notes.md" }).first();
  await file.click();
  await log.getByText("open: notes.md").waitFor();
  await file.click({ modifiers: ["Control"] });
  await log.getByText("open in the background: notes.md").waitFor();

  const own = links.getByRole("link", { name: "Your link" });
  const [opened] = await Promise.all([context.waitForEvent("page"), own.click()]);
  await opened.waitForURL("https://example.com/");
  await opened.close();
  await own.click({ button: "right" });
  await gallery.getByRole("menuitem", { name: "Copy link address" }).waitFor();
  expect(await gallery.getByRole("menuitem").allTextContents()).toEqual([
    "Open",
    "Open in background",
    "Copy link address",
  ]);
  await gallery.keyboard.press("Escape");

  await links.getByLabel("Address").fill("javascript:alert(1)");
  await links.getByText("Your link").waitFor();
  expect(await links.locator('[href^="javascript"]').count()).toBe(0);
  expect(await own.count()).toBe(0);
});

journey("zooms a frame by the messages of its page", async ({ gallery, expect }) => {
  const frame = section(gallery, "Preview").getByTitle("Preview page");
  const width = async () => Math.round((await frame.boundingBox())?.width ?? 0);
  const before = await width();
  const inside = await (await frame.elementHandle())?.contentFrame();
  await inside?.evaluate(() => {
    const type = "tovane-preview-zoom-dblclick";
    parent.postMessage({ type, clientX: Number.NaN, clientY: 0 }, "*");
    parent.postMessage({ type, clientX: 10, clientY: 10 }, "*");
  });
  await expect.poll(width).toBe(before * 2);
  await gallery.keyboard.press("Control+0");
  await expect.poll(width).toBe(before);
});
