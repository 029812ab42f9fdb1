import { observer } from "mobx-react-lite";
import { useRef } from "react";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { VoiceInputButton } from "../../../../composer/actions/voice-input-button.tsx";
import { runtime } from "../../../../runtime.ts";
import { SiteInfoTrigger } from "../site-info-trigger.tsx";
import { AddressField } from "./address-field.tsx";
import { CopyButton } from "./copy-button.tsx";
import { IncognitoChip } from "./incognito-chip.tsx";
import { SiteButton } from "./site-button.tsx";
import { useSuggestionsPanel } from "./suggestions-panel.ts";

/** In a narrower pane the controls beside it give way. */
const minWidth = 210;

/** What each of them takes. Beside an address that is wider by the rest, none is cut in half. */
const controlWidth = 30;

/** Below it a private page's address has the room of what stands behind it. */
const roomyWidth = 380;

const Box = styled.div`
  display: flex;
  flex: 1;
  align-items: center;
  gap: 3px;
  min-width: calc(${minWidth}px + mod(100% - ${minWidth}px, ${controlWidth}px));
  height: 30px;
  /* Sign and text stand above those of the list. */
  padding: 0 3px 0 7px;
  border: 1px solid transparent;
  border-radius: 9px;
  container-type: inline-size;

  &:hover {
    border-color: var(--border);
  }

  &[data-focused="true"] {
    border-color: var(--border-strong);
    background: var(--bg-elevated);
  }

  &[data-empty-page="true"][data-focused="true"] {
    border-color: var(--blue);
  }

  /* The list goes on from here. */
  &[data-has-list="true"] {
    border-bottom-color: transparent;
    border-bottom-left-radius: 0;
    border-bottom-right-radius: 0;
  }

  @container (max-width: ${roomyWidth}px) {
    &[data-incognito="true"] > :is([data-recording="false"], [data-browser-control="copy-link"]),
    & [data-chip-name] {
      display: none;
    }
  }

  &[data-recording="true"] > :not(:first-child, [data-recording="true"]) {
    display: none;
  }
`;

interface AddressBoxProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/** The address field with what belongs to it. */
export const AddressBox = observer(function AddressBox({ tab, onLeave }: AddressBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  useSuggestionsPanel(tab, box);
  const voice = `omnibox:${tab.browserTabId}`;
  return (
    <Box
      ref={box}
      data-focused={tab.addressBarFocused}
      data-incognito={tab.incognito}
      data-empty-page={tab.showStartPageOverlay}
      data-has-list={tab.addressBarFocused && tab.hasOmniboxSuggestions}
      data-recording={runtime.audio.isActiveRecordingOwner(voice)}
    >
      <SiteInfoTrigger tab={tab}>
        <SiteButton tab={tab} />
      </SiteInfoTrigger>
      <AddressField tab={tab} onLeave={onLeave} />
      <VoiceInputButton
        ownerId={voice}
        size={24}
        recordingVariant="minimal"
        onTranscript={(text) => tab.addSpokenText(text)}
      />
      <CopyButton tab={tab} />
      <IncognitoChip tab={tab} />
    </Box>
  );
});
