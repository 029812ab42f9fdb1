import { clipWebm, photoJpeg, toneWav } from "../../samples/media.ts";
import { samplePages } from "../../samples/pages.ts";
import { makeSamplesFolder, samplesFolderId } from "./links.ts";
import type { Prompt } from "./script-writer.ts";
import { greeting, planText, showcaseCalls } from "./showcase-calls.ts";
import type { Script, TextStep } from "./steps.ts";

const prose = `# A heading

Text with **bold**, *slanted* and ~~struck~~ words, \`some_code\` and [a link](https://example.org/).

## Lists

- A point
  - One below it
- [x] A task that is done
- [ ] One that is not

1. First
2. Second

> A quotation.

---

### Code and a table

\`\`\`typescript
// Greets somebody.
export const greet = (name: string, times = 2) => /^a/.test(name) && "Hello".repeat(times);
\`\`\`

\`\`\`
A block without a language, and with a line that is too long for the column of any window: ${"on and ".repeat(20)}on.
\`\`\`

| Name | Note | Amount |
| --- | --- | ---: |
| Apples | a, b | 3 |
| Pears | say "hi" | |`;

/** A file of each type that has a preview of its own, and one that has none. */
const previewedFiles = {
  "page.html": () => samplePages["result.html"],
  "photo.jpg": photoJpeg,
  "logo.svg": () =>
    '<svg xmlns="http://www.w3.org/2000/svg" width="120" height="120"><circle cx="60" cy="60" r="50" fill="#35588f"/></svg>',
  "clip.webm": clipWebm,
  "tone.wav": toneWav,
  "notes.md": () => "# Notes\n\nA first note.\n",
  "figures.csv": () => "name,amount\nApples,3\nPears,5\n",
  "blob.bin": () => Uint8Array.of(0, 255, 0, 255),
};

const earlierFiles = {
  "showcase.plan.md": planText,
  "src/greet.ts": greeting.contextBefore + greeting.removedText + greeting.contextAfter,
  "src/values.ts": null,
  "obsolete.txt": "Nobody needs this.\n",
  "archive.zip": null,
};

/** All that a turn can hold, at once. */
export function showcase(prompt: Prompt): Script {
  const { id, threadId, spaceId, samplesUrl } = prompt;
  const folderId = samplesFolderId(spaceId);
  const photo = `${samplesUrl}/photo.jpg`;
  const embeds = [
    "## Embeds",
    `![A landscape](${photo})`,
    `![A picture that is gone](${samplesUrl}/gone.png)`,
    `![A clip](${samplesUrl}/clip.webm)`,
    "![A page that is known](https://example.org/)",
    "![A page that is not](https://example.net/unknown)",
    "![An app](tovane://store/recipe-box)",
    "![An app that is not there](tovane://store/unknown)",
    "![Your profile](tovane://settings/profile)",
    ...Object.keys(previewedFiles).map((path) => `![${path}](tovane://file/${folderId}/${path})`),
    `Links to [a file](tovane://file/${folderId}/notes.md), [this thread](tovane://thread/${threadId}) and [your message](tovane://message/${id}).`,
  ];
  const page = {
    url: "https://example.org/",
    title: "Example domain",
    citedText: "This domain is for use in examples.",
    siteName: "Example",
    favicon: `${samplesUrl}/slow.png`,
    image: photo,
  };

  return [
    makeSamplesFolder,
    {
      kind: "arrange",
      arrange(around) {
        for (const [path, make] of Object.entries(previewedFiles)) {
          around.putFile(folderId, path, make());
        }
        for (const [path, content] of Object.entries(earlierFiles)) {
          around.putFile(folderId, path, content);
        }
      },
    },
    atOnce("thinking", "The user wants to see **everything**, so each tool gets a call."),
    atOnce("summary", "Earlier, the user asked for a look at every kind of row."),
    atOnce("text", "Every tool follows."),
    ...showcaseCalls(prompt, folderId),
    atOnce("text", [prose, ...embeds].join("\n\n")),
    { kind: "links", links: [page] },
    {
      kind: "notice",
      text: "The showcase has finished.",
      context: { event: "thread.finished", childThreadId: threadId, title: "Showcase" },
    },
  ];
}

function atOnce(type: TextStep["type"], text: string): TextStep {
  return { kind: "text", type, text, wordMs: 0 };
}
