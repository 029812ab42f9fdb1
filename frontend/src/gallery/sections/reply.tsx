/*
 * Renders editable Markdown as a reply, either whole or growing as if it streamed in. The fields
 * hold the source, the speed, the word to find and the number of the active hit. The growing
 * prefix goes to the renderer as its content, while the matches are computed from the full source.
 * The renderer is told that it is streaming as long as the prefix is shorter than the source.
 */
import { useEffect, useMemo, useState } from "react";
import styled from "styled-components";
import { findOccurrences } from "#shared/sync/find-occurrences.ts";
import { visibleMarkdownText } from "#shared/sync/markdown/visible-text.ts";
import { TextArea, TextInput } from "../../components/field/text-input.ts";
import { MarkdownRenderer } from "../../transcript/markdown/markdown-renderer.tsx";
import { AssistantProse } from "../../transcript/rows/assistant-prose.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Column = styled.article`
  width: 800px;
`;

const sampleText = `## A reply

A word in plain text, a **bold word**, a [linked word](https://example.com/word) and \`code\`.

- [x] Done
- [ ] Still open

| Name | Amount |
|---|--:|
| A word | 12 |

\`\`\`
Code without a language
stays plain.
\`\`\`

![](tovane://store/recipe-box)`;

/** The start of a text, growing by so many characters a second; all of it at speed 0. */
function useGrowingText(text: string, speed: number): string {
  const [length, setLength] = useState(0);
  useEffect(() => {
    if (speed <= 0) return;
    const start = performance.now();
    // Progress comes from the elapsed time and not from counted frames, so a slow frame doesn't
    // hold the text back. At speed 40, half a second gives 20 characters. The last step may pass
    // the end, which slice tolerates.
    let frame = requestAnimationFrame(function grow() {
      const reached = Math.floor(((performance.now() - start) / 1000) * speed);
      setLength(reached);
      if (reached < text.length) frame = requestAnimationFrame(grow);
    });
    // A new text or speed starts over from nothing, and the frame still pending must not write the
    // old length afterwards.
    return () => {
      cancelAnimationFrame(frame);
      setLength(0);
    };
  }, [text, speed]);
  return speed > 0 ? text.slice(0, length) : text;
}

function Content() {
  const [markdown, setMarkdown] = useState(sampleText);
  const [speed, setSpeed] = useState("");
  const [word, setWord] = useState("");
  const [activeHit, setActiveHit] = useState("1");
  const shown = useGrowingText(markdown, Number(speed));
  const findMatches = useMemo(() => {
    // The offsets refer to the visible text and not to the Markdown source, so this text goes
    // along with each range. Hits count from 1: with 2 in the field, the match at index 1 is
    // active.
    const text = visibleMarkdownText(markdown);
    return findOccurrences(text, word).map((range, index) => ({
      text,
      range: { ...range, active: index + 1 === Number(activeHit) },
    }));
  }, [markdown, word, activeHit]);

  const field = (label: string, type: string, value: string, set: (value: string) => void) => (
    <TextInput
      {...{ type, value }}
      aria-label={label}
      placeholder={label}
      style={{ width: 200 }}
      onChange={({ target }) => set(target.value)}
    />
  );
  return (
    <Sample name="MarkdownRenderer">
      <TextArea
        aria-label="Markdown"
        value={markdown}
        onChange={({ target }) => setMarkdown(target.value)}
      />
      {field("Characters a second", "number", speed, setSpeed)}
      {field("Word to find", "text", word, setWord)}
      {field("Active hit", "number", activeHit, setActiveHit)}
      <Column>
        <AssistantProse>
          <MarkdownRenderer
            content={shown}
            isStreaming={shown.length < markdown.length}
            findMatches={findMatches}
          />
        </AssistantProse>
      </Column>
    </Sample>
  );
}

export const section: GallerySection = { title: "Reply", Content };
