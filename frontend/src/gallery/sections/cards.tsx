/*
 * Shows the styles for message prose, the building blocks of a card, poster frames and the
 * expanding bubble, filled with content chosen to strain them. Three independent components each
 * draw one sample, and Content stacks them. Only the bubble keeps state; the others are fixed
 * markup.
 */
import { useState } from "react";
import styled from "styled-components";
import { Button } from "../../components/button/button.tsx";
import {
  CardCentredRow,
  CardChrome,
  CardDescription,
  CardDescriptionClamped,
  CardHeaderRow,
  CardIconSlot,
  CardInsetBody,
  CardInsetFrame,
  CardMediaFrame,
  CardMediaImage,
  CardMediaInner,
  CardSpreadRow,
  CardTextColumn,
  CardTightRow,
  CardTitle,
} from "../../components/card/card-chrome.ts";
import { ExpandingBubble } from "../../components/card/expanding-bubble.tsx";
import { PosterCaption, PosterImage, posterFrameStyle } from "../../components/card/poster.ts";
import { messageProseBlockStyle } from "../../components/prose/message-prose.ts";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { gallery } from "../gallery-state.ts";
import { samplePicture } from "../sample-picture.ts";
import { type GallerySection, Sample } from "../section.tsx";

/**
 * The fixed width matters: it gives the long address and the wide line of code in the sample an
 * edge to run into.
 */
const Prose = styled.div`
  width: 480px;
  ${messageProseBlockStyle}
`;

const Column = styled.div`
  width: 480px;
`;

const Poster = styled.div`
  ${posterFrameStyle}
`;

const longText =
  "A description that goes on for more than three lines is cut, so that cards of one list keep about the same height, whatever their makers wrote about them, and however many words they needed to say it in the end, which can be quite a few.";

/**
 * The awkward cases are deliberate. The address ends in 160 letters without a break ("long" 40
 * times), and the code block holds a line with 100 characters of filler, so wrapping and overflow
 * both show. Three paragraphs of class link-row stand in sequence with plain text after them,
 * because the spacing within such a run and after its end can only be judged with neighbours of
 * both kinds.
 */
function MessageProse() {
  return (
    <Sample name="messageProseBlockStyle">
      <Prose>
        <p>
          Text with <strong>strong</strong> and <em>emphasised</em> words and <code>code()</code>,
          and an address that never ends: {`https://example.com/${"long".repeat(40)}`}
        </p>
        {["one", "two", "three"].map((name) => (
          <p key={name} className="link-row">
            <a href={`https://example.com/${name}`}>example.com/{name}</a>
          </p>
        ))}
        <p>After a run of links.</p>
        <ul>
          <li>First</li>
          <li>Second</li>
        </ul>
        <pre>
          <code>{`const line = "${"wide ".repeat(20)}";`}</code>
        </pre>
        <blockquote>A quotation</blockquote>
      </Prose>
    </Sample>
  );
}

/**
 * The same long text would fill many lines, so it goes into the clamped description, next to a
 * short one for comparison. The two posters share one frame style, once around a picture and once
 * around a caption, which shows whether the frame keeps its shape without an image.
 */
function Cards() {
  return (
    <Sample name="CardChrome">
      <Column>
        <CardChrome>
          <CardMediaFrame $isClickable>
            <CardMediaInner>
              <CardMediaImage src={samplePicture} alt="" />
            </CardMediaInner>
          </CardMediaFrame>
          <CardHeaderRow>
            <CardIconSlot>
              <Spinner />
            </CardIconSlot>
            <CardTextColumn>
              <CardTitle>Title of the card</CardTitle>
              <CardDescription>What it is about</CardDescription>
              <CardDescriptionClamped>{longText}</CardDescriptionClamped>
            </CardTextColumn>
          </CardHeaderRow>
          <CardInsetFrame>
            <CardInsetBody>
              <CardSpreadRow>
                <CardTightRow>
                  <Spinner size={12} />
                  An inset
                </CardTightRow>
                <CardCentredRow>
                  <Button>Open</Button>
                </CardCentredRow>
              </CardSpreadRow>
            </CardInsetBody>
          </CardInsetFrame>
        </CardChrome>
      </Column>
      <Column>
        <Poster>
          <PosterImage src={samplePicture} alt="" $isVisible />
        </Poster>
        <Poster>
          <PosterCaption>Nothing to show yet</PosterCaption>
        </Poster>
      </Column>
    </Sample>
  );
}

function Bubble() {
  // The bubble stays in the tree and is told to close through its open prop. Rendering it only
  // while isOpen holds would unmount it at once, with no chance to play its exit or to report
  // through onExited, which writes the line to the log.
  const [isOpen, setOpen] = useState(false);
  return (
    <Sample name="ExpandingBubble">
      <Column>
        <ExpandingBubble open={isOpen} onExited={() => gallery.writeLine("bubble: exited")}>
          <Prose style={{ padding: 24 }}>Grows out of the chip below.</Prose>
        </ExpandingBubble>
        <Button selected={isOpen} onClick={() => setOpen(!isOpen)}>
          Chip
        </Button>
      </Column>
    </Sample>
  );
}

function Content() {
  return (
    <>
      <MessageProse />
      <Cards />
      <Bubble />
    </>
  );
}

export const section: GallerySection = { title: "Cards and prose", Content };
