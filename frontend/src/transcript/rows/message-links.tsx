import { observer } from "mobx-react-lite";
import { type ReactNode, useMemo } from "react";
import { linkViewsByKey } from "#shared/runtime/conversation/links/message-links.ts";
import type { ThreadDisplay } from "#shared/runtime/conversation/thread/display/thread-display.ts";
import { MessageLinksProvider } from "../../components/links/link-context.ts";

interface MessageLinksProps {
  display?: ThreadDisplay;
  messageId?: string;
  children: ReactNode;
}

/** Tells the links in a text what their message knows of the pages that they lead to. */
export const MessageLinks = observer(function MessageLinks({
  display,
  messageId,
  children,
}: MessageLinksProps) {
  const links = messageId ? display?.messageMeta.messageLinksFor(messageId) : undefined;
  const byKey = useMemo(() => (links?.length ? linkViewsByKey(links) : null), [links]);
  return <MessageLinksProvider value={byKey}>{children}</MessageLinksProvider>;
});
