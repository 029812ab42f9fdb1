/*
 * Presents example stories above a download button, to lead people to the program on another
 * device. The reason prop selects the title, the subtitle, the set of stories and whether a
 * divider is shown. The dialog keeps no state; closing and opening a download address both go out
 * through onAction, so the owner does the opening.
 */
import { t } from "@lingui/core/macro";
import { AppWindowIcon } from "@phosphor-icons/react/AppWindow";
import { BinocularsIcon } from "@phosphor-icons/react/Binoculars";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { EnvelopeSimpleIcon } from "@phosphor-icons/react/EnvelopeSimple";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { ReceiptIcon } from "@phosphor-icons/react/Receipt";
import styled from "styled-components";
import { AuthFormHeader } from "../../components/forms/auth-form-header.tsx";
import { ModalHeader } from "../../components/modal/modal-header.tsx";
import { tint } from "../../components/tokens/colors.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DownloadButton } from "./download-button.tsx";
import { type ExampleStory, ExampleStoryDeck } from "./example-story-deck.tsx";

/**
 * Scrolls as a whole when the window is low. Up to a width of 560px the side and bottom padding
 * shrinks, while the 44px at the top stay.
 */
const Column = styled.div`
  display: flex;
  flex-direction: column;
  gap: 20px;
  padding: 44px 32px 32px;
  overflow: auto;

  @media (max-width: 560px) {
    padding: 44px ${spacing.xl}px ${spacing.xl}px;
  }
`;

/**
 * The negative margin and the equal padding cancel out: the gradient reaches 24px and 16px past
 * the stories, which stay where they would be without it.
 */
const Glow = styled.div`
  background: radial-gradient(closest-side, ${tint("--blue", 0.25)}, transparent);
  margin: -24px -16px;
  padding: 24px 16px;
`;

/**
 * The two pseudo-elements share the free width equally, which draws a line on either side of the
 * text and keeps it centred.
 */
const Divider = styled.p`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;

  &::before,
  &::after {
    content: "";
    flex: 1;
    border-top: 1px solid var(--border);
  }
`;

/** Offers the program for other devices, under examples of what it does there. */
export function DownloadApp({ reason, onAction }: PanelContentProps & { reason: string }) {
  // Other reasons, unknown ones included, fall back to the general title and stories;
  // "desktop-only" differs from them just by its subtitle.
  const isForComputer = reason === "my-computer";
  return (
    <>
      <ModalHeader variant="floating" onClose={() => onAction({ type: "close" })} />
      <Column>
        <AuthFormHeader
          title={isForComputer ? t`Give Tovane a job. Close your laptop.` : t`Work from anywhere`}
          subtitle={reason === "desktop-only" ? t`This works in the desktop app.` : undefined}
        />
        <Glow>
          <ExampleStoryDeck
            stories={isForComputer ? myComputerStories() : defaultDownloadStories()}
          />
        </Glow>
        {isForComputer && <Divider>{t`Want Tovane to use your computer too?`}</Divider>}
        <DownloadButton onOpen={(url) => onAction({ type: "open", url })} />
      </Column>
    </>
  );
}

/**
 * A function and not a constant, because t translates at the moment it runs. A list built on
 * loading the module would keep the language of that moment.
 */
function defaultDownloadStories(): ExampleStory[] {
  return [
    {
      id: "apps",
      Icon: AppWindowIcon,
      sentence: t`Tovane <b>builds an app</b> and hosts it online for you`,
    },
    {
      id: "reminders",
      Icon: ClockIcon,
      sentence: t`Tovane <b>keeps working</b> on a schedule, even after you close your laptop`,
    },
    {
      id: "research",
      Icon: BinocularsIcon,
      sentence: t`Tovane <b>researches the web</b> and hands back a cited report`,
    },
  ];
}

/**
 * The b tags belong to the translated sentence, so a translation can place the emphasis where its
 * own word order needs it.
 */
function myComputerStories(): ExampleStory[] {
  return [
    {
      id: "auto",
      Icon: ReceiptIcon,
      sentence: t`Tovane <b>chases</b> outstanding invoices and follows up for you`,
    },
    {
      id: "documents",
      Icon: EnvelopeSimpleIcon,
      sentence: t`Tovane <b>drafts</b> thoughtful replies to support emails`,
    },
    {
      id: "computer",
      Icon: FolderIcon,
      sentence: t`Tovane <b>organizes</b> the Reports folder while you’re away`,
    },
  ];
}
