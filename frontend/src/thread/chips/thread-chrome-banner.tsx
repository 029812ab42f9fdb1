/*
 * Renders the chrome's banner as a notice in a centred column no wider than the transcript, or
 * nothing while the banner isn't visible.
 */
import styled from "styled-components";
import type { ThreadChrome } from "#shared/runtime/conversation/thread/display/thread-chrome.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { IncognitoNotice } from "../../composer/landing/incognito-notice.tsx";
import { transcriptColumnPx } from "../../transcript/index.ts";

const Place = styled.div`
  max-width: ${transcriptColumnPx}px;
  margin: 0 auto ${spacing.xl}px;
`;

/** The notice above the first message, which only an incognito thread has. */
export function ThreadChromeBanner({ chrome: { banner } }: { chrome: ThreadChrome }) {
  // Returning before the place is rendered leaves no empty margin above the messages.
  if (!banner.visible) return null;
  return (
    <Place>
      <IncognitoNotice title={banner.title} description={banner.body} />
    </Place>
  );
}
