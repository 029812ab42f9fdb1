import { t } from "@lingui/core/macro";
import type { Icon } from "@phosphor-icons/react";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { MicrophoneIcon } from "@phosphor-icons/react/Microphone";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useEffect, useState } from "react";
import styled, { keyframes } from "styled-components";
import { boldParts } from "../../components/text/with-bold.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

export interface ExampleStory {
  id: string;
  Icon: Icon;
  /** What follows on the part in bold is typed out. */
  sentence: string;
}

const storyMs = 5200;
const leaveMs = 280;
const beforeTypingMs = 180;
const characterMs = 24;

const rise = keyframes`
  from { opacity: 0; transform: translateY(70%); }
`;

const blink = keyframes`
  50% { opacity: 0; }
`;

const Stage = styled.section`
  position: relative;
  height: 202px;
`;

const Card = styled.div<{ $layer: number }>`
  position: absolute;
  inset: auto 0 9px;
  z-index: ${({ $layer }) => 4 - $layer};
  display: flex;
  flex-direction: column;
  justify-content: space-between;
  height: 150px;
  padding: ${spacing.xl}px ${spacing.xl}px ${spacing.lg}px;
  border: 1px solid var(--border-strong);
  background: var(--bg-elevated);
  opacity: ${({ $layer }) => 1 - 0.2 * $layer};
  transform: ${({ $layer }) => `translateY(${-17 * $layer}px) scale(${1 - 0.035 * $layer})`};
  transform-origin: bottom center;
  ${smoothCorners("28px")}
`;

const Sentence = styled.p`
  min-height: 60px;
  color: var(--text-secondary);
  font-size: 17px;
  line-height: 1.5;
`;

const Action = styled.b`
  display: inline-block;
  color: var(--text-primary);
  font-weight: 600;
  animation: ${rise} 320ms ease-out;
  transition: transform ${leaveMs}ms, opacity 180ms;

  svg {
    margin-right: ${spacing.sm}px;
    vertical-align: -2px;
  }

  &[data-leaving] {
    opacity: 0;
    transform: translateY(-70%);
  }

  @media (prefers-reduced-motion: reduce) {
    animation: none;
    transition: none;
  }
`;

const Caret = styled.span`
  margin-left: 1px;
  border-left: 1.5px solid var(--text-primary);
  animation: ${blink} 900ms step-end infinite;
`;

const ComposerBar = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Round = styled.span`
  display: grid;
  place-items: center;
  width: 28px;
  height: 28px;
  border-radius: 50%;
  background: var(--fill-subtle);

  &:last-child {
    background: var(--accent);
    color: var(--accent-fg);
  }
`;

/** A stack of cards like the composer, whose front one tells the stories in turn. */
export function ExampleStoryDeck({ stories }: { stories: readonly ExampleStory[] }) {
  const { index, isLeaving } = useRotation(stories.length);
  const { id, Icon, sentence } = stories[index % stories.length] as ExampleStory;
  const { before, bold, after } = boldParts(sentence);
  return (
    <Stage aria-label={t`Examples of what Tovane can do`}>
      {[3, 2, 1].map((layer) => (
        <Card key={layer} aria-hidden $layer={layer} />
      ))}
      <Card $layer={0}>
        <Sentence>
          {before}
          <Action key={id} data-leaving={isLeaving || undefined}>
            <Icon size={17} />
            {bold}
          </Action>
          {!isLeaving && <Typed key={after} text={after} />}
          <Caret />
        </Sentence>
        <ComposerBar aria-hidden>
          <Round>
            <PlusIcon size={14} />
          </Round>
          Grok 4.6
          <CaretDownIcon size={10} />
          <MicrophoneIcon size={16} style={{ marginLeft: "auto" }} />
          <Round>
            <ArrowUpIcon size={14} weight="bold" />
          </Round>
        </ComposerBar>
      </Card>
    </Stage>
  );
}

function useRotation(count: number) {
  const [state, setState] = useState({ index: 0, isLeaving: false });
  useEffect(() => {
    let step: ReturnType<typeof setTimeout>;
    const advance = () =>
      setState(({ index }) => ({ index: (index + 1) % count, isLeaving: false }));
    const rotation = setInterval(() => {
      setState(({ index }) => ({ index, isLeaving: true }));
      step = setTimeout(advance, leaveMs);
    }, storyMs);
    return () => {
      clearInterval(rotation);
      clearTimeout(step);
    };
  }, [count]);
  return state;
}

function Typed({ text }: { text: string }) {
  const [length, setLength] = useState(0);
  useEffect(() => {
    if (length >= text.length) return;
    const delay = length === 0 ? beforeTypingMs + characterMs : characterMs;
    const timer = setTimeout(() => setLength(length + 1), delay);
    return () => clearTimeout(timer);
  }, [length, text]);
  return text.slice(0, length);
}
