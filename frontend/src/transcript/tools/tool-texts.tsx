import { CheckIcon } from "@phosphor-icons/react/Check";
import styled from "styled-components";
import { citationChipView } from "#shared/runtime/conversation/links/message-links.ts";
import type { PlanChecklistItem } from "#shared/runtime/files/open-file/plans/plan-checklist.ts";
import type { WebCitation } from "#shared/tools/citations.ts";
import { CitationChip } from "../../components/links/citation-chip.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { markdownPanelStyle } from "../markdown/markdown-bodies.ts";
import { MarkdownPiece } from "../markdown/markdown-renderer.tsx";

const citationsShown = 8;
const paragraphChars = 100;

export const ToolPre = styled.pre`
  font-family: inherit;
  font-size: var(--tool-body-size, 13px);
  white-space: pre-wrap;
  overflow-wrap: anywhere;
`;

const ScrollingPre = styled(ToolPre)`
  max-height: 200px;
  overflow-y: auto;
`;

const Column = styled.ul<{ $gap: number }>`
  display: flex;
  flex-direction: column;
  gap: ${({ $gap }) => $gap}px;
  list-style: none;
`;

const PlanItem = styled.li`
  display: flex;
  gap: 8px;
  color: var(--text-primary);
  overflow-wrap: anywhere;

  &:has([aria-checked="true"]) {
    color: var(--text-muted);
    text-decoration: line-through;
  }
`;

const Tick = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 16px;
  height: 16px;
  margin-top: calc((1lh - 16px) / 2);
  border: 1px solid var(--border-strong);
  border-radius: 3px;

  &[aria-checked="true"] {
    border-color: color-mix(in srgb, var(--success) 40%, var(--border-strong));
    background: ${tint("--success", 0.12)};
    color: var(--success);
  }
`;

const ToolMarkdownBody = styled.div`
  ${markdownPanelStyle}
  color: var(--text-secondary);
  font-size: 14px;
  line-height: 1.6;

  & > * {
    margin-block: 8px;
  }

  & > :first-child {
    margin-top: 0;
  }

  & > :last-child {
    margin-bottom: 0;
  }

  h1, h2, h3, h4, h5, h6 {
    color: var(--text-primary);
    font-size: 14px;
    font-weight: 600;
  }

  h1 {
    font-size: 16px;
  }

  h2 {
    font-size: 15px;
  }
`;

export function CitationList({ citations }: { citations: readonly WebCitation[] }) {
  return (
    <Column $gap={8}>
      {citations.slice(0, citationsShown).map((citation, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a page can be cited twice
        <li key={`${citation.url} ${index}`}>
          <CitationChip view={citationChipView(citation)} citedText={citation.citedText} />
        </li>
      ))}
    </Column>
  );
}

/** What a search has answered when it names no page. */
export function FallbackText({ text }: { text: string }) {
  return text.length > paragraphChars ? <ScrollingPre>{text}</ScrollingPre> : <p>{text}</p>;
}

export function PlanItemList({ planItems }: { planItems: readonly PlanChecklistItem[] }) {
  if (planItems.length === 0) return null;
  return (
    <Column $gap={4}>
      {planItems.map(({ label, checked }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two items can read the same
        <PlanItem key={index}>
          <Tick role="checkbox" aria-checked={checked} aria-label={label} aria-disabled>
            {checked && <CheckIcon size={12} weight="bold" />}
          </Tick>
          {label}
        </PlanItem>
      ))}
    </Column>
  );
}

export function ToolMarkdown({ content }: { content: string }) {
  return (
    <ToolMarkdownBody data-selectable="true">
      <MarkdownPiece text={content} />
    </ToolMarkdownBody>
  );
}
