/*
 * Shows a pill with a button that clears the mode, for as long as the store asks for it. The
 * observer redraws it when the store changes, so it keeps no state of its own.
 */
import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { ComposerInput } from "#shared/runtime/conversation/composer/composer-input.ts";
import { tint } from "../../components/tokens/colors.ts";
import { ToolbarSwitcherTrigger } from "./toolbar-switcher-trigger.tsx";

/**
 * Inherits its colour, so the cross matches the pill's text.
 */
const TurnOff = styled.button`
  display: flex;
  padding: 2px;
  border: none;
  background: none;
  color: inherit;
`;

/** Shows while the Ask mode is on. */
export const ComposerModePill = observer(function ComposerModePill(props: {
  store: ComposerInput;
}) {
  const { store } = props;
  if (!store.showModePill) return null;
  // Drawn as a div because it holds a button, and HTML allows no button inside another.
  return (
    <ToolbarSwitcherTrigger as="div" fill={tint("--success", 0.12)} color="var(--success)">
      <ChatCircleIcon size={14} />
      <span>{t({ message: "Ask", context: "mode" })}</span>
      <TurnOff type="button" aria-label={t`Turn off Ask`} onClick={() => store.clearMode()}>
        <XIcon weight="bold" size={10} />
      </TurnOff>
    </ToolbarSwitcherTrigger>
  );
});
