/*
 * Shows a modal with the example prompts of one category and hands the chosen one to its owner. A
 * table ties each category to its texts, to the starter whose examples are listed and to the
 * component that draws them, so the modal needs no branches for the categories. It keeps no state:
 * the owner decides what becomes of the prompt and when the modal goes away.
 */
import { msg } from "@lingui/core/macro";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { starterExamplesFor } from "#shared/runtime/workspace/new-tab/starters/starter-examples.ts";
import { Modal } from "../../../components/modal/modal.tsx";
import { ModalHeader } from "../../../components/modal/modal-header.tsx";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { ExampleCard } from "./example-card.tsx";
import { MockAppPreview } from "./mocks/app-mocks.tsx";
import { MockChatPreview } from "./mocks/chat-mocks.tsx";
import { WebsiteMockShell } from "./mocks/website-mocks.tsx";

/**
 * The texts are only message descriptors, because the table is built once, when the module loads.
 * Translated here, they would keep the language of that moment. The starter needn't equal the key:
 * "app" lists the examples of "build".
 */
const GALLERY_CATEGORIES = {
  app: {
    title: msg`Build an app`,
    subtitle: msg`Real, working products with accounts and data already wired. Pick a template or describe your own.`,
    starter: "build",
    Preview: MockAppPreview,
  },
  website: {
    title: msg`Make a website`,
    subtitle: msg`Polished sites that go live on the internet in minutes. Pick a template or describe your own.`,
    starter: "website",
    Preview: WebsiteMockShell,
  },
  agent: {
    title: msg`Create an AI agent`,
    subtitle: msg`Assistants that live in your chat apps and work on their own. Pick a template or describe your own.`,
    starter: "agent",
    Preview: MockChatPreview,
  },
} as const;

/**
 * Follows the keys of the table, so a new entry there is a valid category at once.
 */
export type GalleryCategory = keyof typeof GALLERY_CATEGORIES;

const Heading = styled.div`
  padding: 24px 56px ${spacing.lg}px 24px;

  h2 {
    font-size: 20px;
    font-weight: 600;
  }

  p {
    margin-top: ${spacing.sm}px;
    color: var(--text-secondary);
    font-size: ${fontSizes.body}px;
  }
`;

/**
 * Only the cards scroll, and the heading stays in view. The padding also leaves room for the
 * outline of a hovered card, which would be cut off at the edge.
 */
const ScrollArea = styled.div`
  max-height: 64vh;
  padding: ${spacing.sm}px 24px 24px;
  overflow-y: auto;
`;

/**
 * At a window width of 500px both queries match and the later one wins with a single column, so
 * the narrower one has to stay last.
 */
const Grid = styled.div`
  display: grid;
  grid-template-columns: repeat(3, 1fr);
  gap: ${spacing.lg}px;

  @media (max-width: 900px) {
    grid-template-columns: repeat(2, 1fr);
  }

  @media (max-width: 560px) {
    grid-template-columns: 1fr;
  }
`;

interface ExampleGalleryModalProps {
  category: GalleryCategory;
  onUsePrompt(prompt: string): void;
  onClose(): void;
}

/** The examples of one kind, each with a drawing of what would come of it. */
export function ExampleGalleryModal({ category, onUsePrompt, onClose }: ExampleGalleryModalProps) {
  // Preview keeps its capital letter because JSX would take a lower-case name for an HTML tag.
  const { title, subtitle, starter, Preview } = GALLERY_CATEGORIES[category];
  return (
    <Modal maxWidth={860} onClose={onClose}>
      <ModalHeader variant="floating" onClose={onClose} />
      <Heading>
        <h2>{translate(title)}</h2>
        <p>{translate(subtitle)}</p>
      </Heading>
      <ScrollArea>
        <Grid>
          {starterExamplesFor(starter).map((example) => (
            <ExampleCard
              key={example.id}
              title={example.title}
              titleSide="left"
              onClick={() => {
                // The owner gets the prompt before it is asked to close the modal, and closing
                // doesn't wait for anything that onUsePrompt may start.
                onUsePrompt(example.prompt);
                onClose();
              }}
            >
              <Preview {...example} />
            </ExampleCard>
          ))}
        </Grid>
      </ScrollArea>
    </Modal>
  );
}
