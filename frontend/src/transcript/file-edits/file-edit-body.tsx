import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import {
  decideFileEditRenderMode,
  type FileEditCardState,
} from "#shared/runtime/conversation/tool-calls/cards/file-edit-card.ts";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { CodeHead, CodeTail, type EditedCode, WholeCode } from "./file-edit-code.tsx";

const FILE_EDIT_COLLAPSED_HEIGHT = 120;
const expandedHeight = 400;
const barHeight = 22;

const Frame = styled.div`
  position: relative;
  overflow: hidden;
  border: 1px solid var(--border);
  border-radius: 8px;
  background: var(--tool-body-bg, var(--code-bg));
`;

const Padded = styled.div`
  padding: 8px 0;
`;

/** A reversed column keeps to its end without being scrolled. */
const StreamingBox = styled.div`
  display: flex;
  flex-direction: column-reverse;
  height: ${FILE_EDIT_COLLAPSED_HEIGHT}px;
  overflow: hidden;
  animation: ${fadeIn} 400ms ease-out;

  ${Padded} {
    flex: none;
    margin-bottom: auto;
  }
`;

/** The mask fades only over its lower half, which is out of sight until the mask shrinks. */
const CodeBox = styled.div`
  max-height: ${FILE_EDIT_COLLAPSED_HEIGHT}px;
  overflow: hidden;
  mask: linear-gradient(black 55%, transparent) top / 100% 200% no-repeat;
  transition: mask-size 0.3s;

  &[data-faded="true"] {
    mask-size: 100% 100%;
  }

  &[data-expanded="true"] {
    max-height: ${expandedHeight}px;
    overflow-y: auto;
  }
`;

const ToggleBar = styled.button`
  position: absolute;
  bottom: 0;
  display: flex;
  align-items: center;
  justify-content: center;
  width: 100%;
  height: ${barHeight}px;
  border: 0;
  background: none;
  color: var(--text-muted);

  &:hover,
  &:focus-visible {
    color: var(--text-primary);
  }

  &[aria-expanded="true"] {
    position: static;

    svg {
      transform: rotate(180deg);
    }
  }
`;

const BinaryCard = styled(Frame)`
  padding: 10px 12px;
  font-size: 13px;
  font-weight: 500;
  overflow-wrap: anywhere;

  small {
    display: block;
    color: var(--text-muted);
    font-size: 11px;
    font-weight: 400;
  }
`;

interface FileEditBodyProps {
  state: FileEditCardState;
  threadStore?: Thread | null;
}

/** What the agent writes into a file: the code as it comes, and afterwards its diff. */
export function FileEditBody({ state, threadStore }: FileEditBodyProps) {
  if (state.isBinary) {
    const extension = state.fileExtension.toUpperCase();
    return (
      <BinaryCard>
        {state.path}
        <small>{t`${extension} file`}</small>
      </BinaryCard>
    );
  }
  const { mode, highlightDiffMode } = decideFileEditRenderMode(state);
  if (mode === "none") return null;
  return (
    <Frame>
      {mode === "streaming-plain" ? (
        <StreamingBox>
          <Padded>
            <CodeTail filename={state.path} code={state.codeText} />
          </Padded>
        </StreamingBox>
      ) : (
        <FinishedCode
          filename={state.path}
          code={state.codeText}
          diffMode={highlightDiffMode}
          diffLines={mode === "diff" ? state.diffLines : undefined}
          onExpand={() => threadStore?.display.scroll.unpinFollow()}
        />
      )}
    </Frame>
  );
}

function FinishedCode({ onExpand, ...code }: EditedCode & { onExpand(): void }) {
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [isExpanded, setExpanded] = useState(false);
  const [overflows, setOverflows] = useState(false);

  // Lines wrap, so the height changes with the pane's width as well.
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      setOverflows((entry?.borderBoxSize[0]?.blockSize ?? 0) > FILE_EDIT_COLLAPSED_HEIGHT);
    });
    if (content.current) observer.observe(content.current);
    return () => observer.disconnect();
  }, []);

  const toggle = () => {
    if (isExpanded) box.current?.scrollTo({ top: 0 });
    else onExpand();
    setExpanded(!isExpanded);
  };
  const label = isExpanded ? t`Show less` : t`Show more`;
  return (
    <>
      <CodeBox ref={box} data-expanded={isExpanded} data-faded={overflows && !isExpanded}>
        <Padded ref={content}>
          {isExpanded ? <WholeCode {...code} scroller={box} /> : <CodeHead {...code} />}
        </Padded>
      </CodeBox>
      {overflows && (
        <Tooltip content={label} side="bottom" delayDuration={300}>
          <ToggleBar type="button" aria-label={label} aria-expanded={isExpanded} onClick={toggle}>
            <CaretDownIcon size={12} weight="bold" />
          </ToggleBar>
        </Tooltip>
      )}
    </>
  );
}
