/*
 * Shows three example requests, each above a picture of its result, with buttons for the docs and
 * for closing. The content is fixed, so the panel needs nothing but onAction, which receives
 * "close" or "open-docs". AppsInfo lays out the page, and Example joins a prompt to the picture it
 * gets as its child.
 */
import { t } from "@lingui/core/macro";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import type { ReactNode } from "react";
import styled from "styled-components";
import { PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { useSpokenPart } from "../../components/modal/dialog-speech.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { InboxPicture, LeadsPicture, WebsitePicture } from "./result-pictures.tsx";

/**
 * Scrolls by itself when the window is too low, while the floating header, which lies outside it,
 * stays in place.
 */
const Column = styled.div`
  display: flex;
  flex-direction: column;
  gap: 28px;
  padding: 40px 32px 24px;
  overflow: auto;
`;

const Heading = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.md}px;
  max-width: 520px;

  h2 {
    color: var(--text-primary);
    font-size: 22px;
    font-weight: 600;
    letter-spacing: -0.3px;
  }

  p {
    color: var(--text-secondary);
    font-size: ${fontSizes.body}px;
    line-height: 1.5;
  }
`;

/**
 * The zero minimum keeps the three columns equally wide whatever their content. Up to a window
 * width of 620px the examples stand below one another.
 */
const Examples = styled.div`
  display: grid;
  grid-template-columns: repeat(3, minmax(0, 1fr));
  gap: 20px;

  @media (max-width: 620px) {
    grid-template-columns: minmax(0, 1fr);
  }
`;

/**
 * The minimum height leaves room for a prompt that wraps, so neighbouring pictures start at the
 * same level as long as no prompt needs more than 54px.
 */
const Prompt = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-height: 54px;
  padding: ${spacing.md}px 10px ${spacing.md}px 14px;
  border: 1px solid var(--border);
  background: var(--fill-faint);
  color: var(--text-primary);
  font-size: 13px;
  line-height: 1.35;
  ${smoothCorners("18px")}

  span {
    flex: 1;
  }

  svg {
    flex: none;
    width: 22px;
    height: 22px;
    padding: 5px;
    border-radius: 50%;
    background: var(--text-primary);
    color: var(--bg-main);
  }
`;

const Connector = styled.div`
  width: 1px;
  height: 18px;
  margin: 0 auto;
  background: var(--border-visible);
`;

/**
 * A fixed height makes the frames equal whatever they hold; a taller picture is cut off at the
 * bottom.
 */
const Frame = styled.div`
  height: 166px;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--bg-main);
  ${smoothCorners("14px")}
`;

const Footer = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
`;

/** What generated apps can do, by three examples. */
export function AppsInfo({ onAction }: PanelContentProps) {
  // ModalHeader gets no title here, so the h2 below takes this id to serve as the title of the
  // dialog.
  const titleId = useSpokenPart("title");
  const close = () => onAction({ type: "close" });
  return (
    <>
      <ModalHeader variant="floating" onClose={close} />
      <Column>
        <Heading>
          <h2 id={titleId}>{t`What apps can do`}</h2>
          <p>{t`Describe what you want. Tovane builds it, hosts it, or connects it for you, ready to share or use in your space.`}</p>
        </Heading>
        <Examples>
          <Example prompt={t`Make a website for my business`}>
            <WebsitePicture />
          </Example>
          <Example prompt={t`Summarize my emails`}>
            <InboxPicture />
          </Example>
          <Example prompt={t`Build a CRM to track my leads`}>
            <LeadsPicture />
          </Example>
        </Examples>
        <Footer>
          <PlainButton $size="lg" onClick={() => onAction({ type: "open-docs" })}>
            {t`Read the docs`}
          </PlainButton>
          <PrimaryButton $size="lg" onClick={close}>{t`Done`}</PrimaryButton>
        </Footer>
      </Column>
    </>
  );
}

/**
 * The frame is hidden from screen readers because the names and labels in a picture are invented
 * and would be read out as real content. The prompt stays readable.
 */
function Example({ prompt, children }: { prompt: string; children: ReactNode }) {
  return (
    <div>
      <Prompt>
        <span>{prompt}</span>
        <ArrowUpIcon weight="bold" />
      </Prompt>
      <Connector />
      <Frame aria-hidden="true">{children}</Frame>
    </div>
  );
}
