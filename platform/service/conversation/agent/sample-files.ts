/*
 * Builds a script that fills a samples folder and ends with a text that links to what was put
 * there. A table maps each path to a function that makes its content. The link list takes the
 * table's keys when the script is built, while the contents are made later, when the arrange step
 * runs. The files, the links and the plan share one container id, taken from the space of the
 * prompt.
 */
import { clipWebm, photoJpeg, toneWav } from "../../samples/media.ts";
import { page } from "./documents.ts";
import { makeSamplesFolder, samplesFolderId } from "./links.ts";
import { guideMarkdown, guideTypescript } from "./sample-guides.ts";
import type { Prompt } from "./script-writer.ts";
import type { Script } from "./steps.ts";

const megabyte = 1_000_000;
const maxLogMegabytes = 1_000;

/**
 * The table key, the release and the plan step use this one path, so they keep meaning the same
 * file.
 */
const planPath = "launch.plan.md";

/**
 * The same text goes into the file and into the row of the plan step, so the two agree.
 */
const plan = `# Launch plan

- [ ] Write the text of the page
- [ ] Choose a picture
- [ ] Tell the team
`;

const skill = `---
name: Digest
# Read before each run.
description: Sums up the day
tags: daily
---

# Digest

1. Read what was written today.
2. Sum it up in five lines.
`;

const slides = ["What it is", "Who it is for", "What it costs", "When it comes"];

const form = `<h1>Sign in</h1>
<form>
  <p><label>Name <input name="name" value="anna"></label></p>
  <p><label>Password <input name="password" type="password"></label></p>
  <button>Sign in</button>
</form>
<h2>What the script of this page got</h2>
<pre id="got">Nothing yet.</pre>
<script>
  document.querySelector("form").addEventListener("submit", (event) => {
    event.preventDefault();
    const fields = Object.fromEntries(new FormData(event.target));
    document.getElementById("got").textContent = JSON.stringify(fields, null, 2);
  });
</script>`;

/** What opens in a tab in a way of its own. */
const files: Record<string, (prompt: Prompt) => string | Uint8Array<ArrayBuffer>> = {
  "crlf.txt": () => `\ufeff${lines(60, (n) => `Line ${n} ends as on Windows.\r\n`)}`,
  "latin1.txt": () => Buffer.from("Grüße aus Köln, in a text that is not UTF-8.\n", "latin1"),
  // The remainder stays below 251, so a value fits into a byte without wrapping: place 15 gives
  // 225, place 16 gives 256 % 251 = 5.
  program: () => Uint8Array.from({ length: 4_096 }, (_, place) => (place * place) % 251),
  "photo.jpg": photoJpeg,
  "clip.webm": clipWebm,
  "tone.wav": toneWav,
  // It begins as a film does, and has no frames.
  "broken.mp4": () => Buffer.from(`\0\0\0\x18ftypisom\0\0\x02\0isommp41${"broken".repeat(500)}`),
  "deck.html": () =>
    page(
      "Deck",
      `.slide { width: 1280px; height: 720px; display: grid; place-content: center; text-align: center;
  font-size: 40px; color: white; background: #35588f; break-after: page }
.slide:nth-child(even) { background: #487f58 }
.slide:last-child { break-after: auto }`,
      slides
        .map((title, index) => {
          return `<section class="slide"><h1>${title}</h1><p>Slide ${index + 1}</p></section>`;
        })
        .join("\n"),
    ),
  "landing.html": () =>
    page(
      "Landing page",
      "main { max-width: 50rem; margin: auto; padding: 3rem 1rem } img { width: 100% }",
      `<main>
<h1>Hills in the evening</h1>
<img src="photo.jpg" alt="A landscape">
<p>The picture lies beside this page.</p>
</main>`,
    ),
  "fixed.html": () =>
    page(
      "Fixed page",
      "main { position: fixed; inset: 0; display: grid; place-content: center; background: #eef3f8 }",
      "<main><h1>All of this page is fixed</h1></main>",
    ),
  "form.html": () => page("Form", "body { margin: 2rem }", form),
  "digest/SKILL.md": () => skill,
  "guide.md": guideMarkdown,
  "guide.ts": () => guideTypescript,
  [planPath]: () => plan,
};

/** Puts a file of each kind into the samples, and a log of so many megabytes if there is a number. */
export function sampleFiles(prompt: Prompt, logMegabytes = 0): Script {
  const containerId = samplesFolderId(prompt.spaceId);
  // This condition has to match the one in the arrange step, or the text would link to a log that
  // was not put there.
  const paths = [...Object.keys(files), ...(logMegabytes > 0 ? ["large.log"] : [])];
  const list = paths.map((path) => `- [${path}](tovane://file/${containerId}/${path})`);
  // The folder step stands first because the next one puts files into that container.
  return [
    makeSamplesFolder,
    {
      kind: "arrange",
      arrange(around) {
        for (const [path, make] of Object.entries(files)) {
          around.putFile(containerId, path, make(prompt));
        }
        if (logMegabytes > 0) around.putFile(containerId, "large.log", log(logMegabytes));
        // A plan that two threads share can be started in neither.
        around.releasePlan(containerId, planPath);
      },
    },
    {
      kind: "tool",
      name: "plan",
      input: { action: "set" },
      result: {
        content: "The plan is set.",
        row: { containerDriveItemId: containerId, filePath: planPath, content: plan },
      },
    },
    { kind: "text", type: "text", text: `The files are there:\n\n${list.join("\n")}`, wordMs: 0 },
  ];
}

/**
 * Numbers start at 1 and nothing is put between the lines, so the callback has to bring its own
 * line end.
 */
function lines(count: number, line: (number: number) => string): string {
  return Array.from({ length: count }, (_, index) => line(index + 1)).join("");
}

/**
 * Buffer.alloc repeats the hour until the size is reached and cuts the last copy, so the log can
 * end inside a line. An hour takes 121,293 bytes, so one megabyte holds eight whole hours and part
 * of a ninth. A number above the maximum is lowered to it before anything is allocated.
 */
function log(megabytes: number): Buffer<ArrayBuffer> {
  const hour = lines(3_600, (second) => `second ${second}: nothing has happened\n`);
  return Buffer.alloc(Math.min(megabytes, maxLogMegabytes) * megabyte, hour);
}
