/*
 * Draws a button for each chat app that the given store lists, and the store's error below them. A
 * press hands only the provider back to the store, which decides what follows; the component
 * redraws when the buttons or the error change.
 */
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ChatAppChannels } from "#shared/runtime/workspace/onboarding/chat-app-channels.ts";
import { Button } from "../../components/button/button.tsx";
import { FieldError } from "../../components/form/field-parts.tsx";
import { messagingProviderIcons } from "../../components/icon/messaging-provider-icons.ts";
import { spacing } from "../../components/tokens/sizes.ts";

/**
 * Fits as many equal columns as have room for 220px each. In a box only 180px wide the inner min
 * gives 180px, so the single column doesn't stick out.
 */
const Buttons = styled.div`
  display: grid;
  grid-template-columns: repeat(auto-fit, minmax(min(220px, 100%), 1fr));
  gap: ${spacing.md}px;
`;

/** The chat apps in which the agent can be reached. */
export const ChannelButtons = observer(function ChannelButtons({
  channels,
}: {
  channels: ChatAppChannels;
}) {
  // An empty grid would still count as a child of the page's column and take up a gap there.
  if (channels.buttons.length === 0) return null;
  return (
    <>
      <Buttons>
        {channels.buttons.map(({ provider, label, hint }) => {
          const Logo = messagingProviderIcons[provider];
          return (
            <Button
              key={provider}
              fullWidth
              $size="xl"
              title={hint}
              left={<Logo size={24} />}
              onClick={() => channels.press(provider)}
            >
              {label}
            </Button>
          );
        })}
      </Buttons>
      {channels.error && <FieldError role="alert">{channels.error}</FieldError>}
    </>
  );
});
