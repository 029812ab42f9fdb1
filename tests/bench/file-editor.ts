/*
 * Writes files straight into the drive's folder, opens them in a browser, and measures how fast a
 * known file comes back and how many keystrokes miss the next frame. The small files are opened
 * once before they are timed, and network requests are held up meanwhile. The large ones follow
 * when requests pass again: one plain file, then two that the agent has rewritten so that the
 * editor marks the changes.
 */
import { writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { sidebar } from "../helpers/page/sidebar.ts";
import type { Figure } from "./bench.ts";
import { sourceLines } from "./code-editor.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { median } from "./meters/median.ts";
import { post } from "./meters/remote-threads.ts";

const names = ["one.ts", "two.ts"] as const;

/**
 * The line counts must be multiples of 50, from which the distance between changes is worked out.
 * In the document an empty line follows each line, which makes every one a paragraph of its own.
 */
const markedFiles = [
  {
    kind: "code of 1 MB",
    name: "marked.ts",
    lines: 18_000,
    lineEnd: "\n",
    mark: ".cm-diff-added-line",
    line: ".cm-line",
  },
  {
    kind: "a document of 200 KB",
    name: "marked.md",
    lines: 3_300,
    lineEnd: "\n\n",
    mark: ".editor-diff-block-modified",
    line: ".ProseMirror > p",
  },
];

/** What it costs to write in a large file, and to come back to one that was seen before. */
export async function measureFileEditor(url: string): Promise<Figure[]> {
  const writer = await signIn(url, "writer");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("writer");
    const { body } = await ask(url, "GET /dev/drive");
    const { folder } = body.find((one: { spaceId: string }) => one.spaceId === writer.spaceId);
    // The first line names the file, which is how the page is later known to show the right one.
    for (const name of names)
      writeFileSync(`${folder}/${name}`, `// ${name}\n${sourceLines(500).join("\n")}`);
    writeFileSync(`${folder}/long.txt`, sourceLines(85_000).join("\n"));
    for (const { name, lines, lineEnd } of markedFiles) {
      writeFileSync(`${folder}/${name}`, sourceLines(lines).join(lineEnd));
      // The original has to be on disk before the agent writes over it, since the marks show the
      // difference between the two.
      await post(url, writer, crypto.randomUUID(), changeFiftyLines(name, lines, lineEnd));
    }
    await sidebar(page).getByRole("button", { name: "Drive" }).click();
    await page.getByRole("treeitem", { name: "Files" }).click();

    for (const name of names) await openFile(page, name, `// ${name}`);
    // The handler neither answers nor passes on a request, so each one hangs. The text can then
    // come just from what the page already holds.
    await profile.context.route("**", () => {});
    const frames: number[] = [];
    for (let round = 0; round < 5; round++) {
      // The two files take turns, so each click really changes the file. Five rounds give ten
      // values.
      for (const name of names) frames.push(await framesToText(page, name));
    }
    await profile.context.unroute("**");

    await openFile(page, "long.txt", "value0 ");
    await page.locator(".cm-line:visible").nth(5).click();
    const lateInLongFile = await countLateKeys(page);
    const lateAmongMarks: number[] = [];
    for (const { name, mark, line } of markedFiles) {
      await page.getByRole("treeitem", { name }).click();
      // Keys count after the first mark is drawn, so that they are typed among the marks and not
      // before them.
      await page.locator(mark).first().waitFor();
      await page.locator(`${line}:visible`).nth(5).click();
      lateAmongMarks.push(await countLateKeys(page));
    }
    return [
      { name: "A file seen before shows its text, in frames", value: median(frames), limit: 3 },
      {
        name: "Keys in a file of 5 MB not in the next frame, of 100",
        value: lateInLongFile,
        limit: 5,
      },
      ...markedFiles.map(({ kind }, at) => ({
        name: `The same in ${kind} with 50 marked changes`,
        value: lateAmongMarks[at] ?? Number.NaN,
        limit: 5,
      })),
    ];
  } finally {
    await profile.close();
  }
}

/** Has the agent write a file anew. */
function changeFiftyLines(path: string, length: number, lineEnd: string): string {
  const others = sourceLines(length, "changed");
  const lines = sourceLines(length).map((line, at) =>
    at % (length / 50) === 0 ? others[at] : line,
  );
  const input = { action: "write", path, content: lines.join(lineEnd) };
  return `/play ${JSON.stringify([{ tool: "fs", input }])}`;
}

async function openFile(page: Page, name: string, text: string) {
  await page.getByRole("treeitem", { name }).click();
  await page.locator(".cm-line").getByText(text).first().waitFor();
}

/** From the click on the file in the drive on. */
async function framesToText(page: Page, name: string): Promise<number> {
  // The promise is kept and not awaited here: the listener has to be in the page before the click,
  // and the answer comes after it.
  const counted = page.evaluate(
    (text) =>
      new Promise<number>((resolve) => {
        let frames = 0;
        const count = () => {
          frames++;
          // Editors of other files may remain in the document, so the line is looked for in the
          // panel that is not hidden. The text must match in full, and text that is there at the
          // first frame after the click gives 1.
          const shown = document.querySelector('[aria-hidden="false"] .cm-line')?.textContent;
          if (shown === text) resolve(frames);
          else requestAnimationFrame(count);
        };
        // Listening in the capture phase starts the count before the handlers further down run,
        // even if one of them stops the event.
        addEventListener("click", () => requestAnimationFrame(count), {
          capture: true,
          once: true,
        });
      }),
    `// ${name}`,
  );
  await page.getByRole("treeitem", { name }).click();
  return counted;
}
