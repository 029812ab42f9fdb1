import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import PlainMarkdown from "react-markdown";
import remarkGfm from "remark-gfm";
import { PageServicesContext } from "#frontend/components/page-services.ts";
import { TooltipGroup } from "#frontend/components/tooltip/tooltip-group.tsx";
import { DocumentEditor } from "#frontend/editor/document/document-editor.tsx";
import { runtime } from "#frontend/runtime.ts";
import { MarkdownRenderer } from "#frontend/transcript/markdown/markdown-renderer.tsx";
import { bootstrapLocale } from "#shared/locale/catalogs.ts";

declare global {
  interface Window {
    benchMarkdown: typeof bench;
  }
}

const section = `## A heading

A paragraph with **bold** words, some \`code\` and a [link](https://example.com/page), which goes on for about as long as those of a reply do, and then a little longer.

- The first item of a list
- The second, with *emphasis*

| Name | Amount |
|---|--:|
| One | 1 |
| Two | 2 |

\`\`\`typescript
const total = rows.reduce((sum, row) => sum + row.amount, 0);
if (total > limit) throw new Error("Too much");
\`\`\`

`;

const charactersPerEvent = 5;

const views = {
  ours: (text: string) => <MarkdownRenderer content={text} isStreaming />,
  finished: (text: string) => <MarkdownRenderer content={text} />,
  document: (text: string) => <DocumentEditor value={text} />,
  plain: (text: string) => <PlainMarkdown remarkPlugins={[remarkGfm]}>{text}</PlainMarkdown>,
};

const root = createRoot(document.getElementById("root") as HTMLElement);

function draw(view: ReactNode) {
  flushSync(() =>
    root.render(
      <PageServicesContext value={runtime}>
        <TooltipGroup>{view}</TooltipGroup>
      </PageServicesContext>,
    ),
  );
}

const bench = {
  /** The script time of an event, over one more section behind a text of that length. */
  eventMs(name: keyof typeof views, length: number): number {
    const start = section.repeat(Math.round(length / section.length));
    draw(null);
    draw(views[name](start));
    let text = start;
    let events = 0;
    const startedAt = performance.now();
    for (let sent = 0; sent < section.length; sent += charactersPerEvent, events++) {
      text += section.slice(sent, sent + charactersPerEvent);
      draw(views[name](text));
    }
    return (performance.now() - startedAt) / events;
  },
  /** From the text to its layout. */
  openMs(name: keyof typeof views, length: number): number {
    const text = section.repeat(Math.round(length / section.length));
    draw(null);
    const startedAt = performance.now();
    draw(views[name](text));
    document.body.getBoundingClientRect();
    return performance.now() - startedAt;
  },
  switchTheme: () => runtime.theme.applyMode("light"),
};

await bootstrapLocale(
  () => null,
  () => runtime.detectDeviceLocale(),
);
await runtime.init();
window.benchMarkdown = bench;
