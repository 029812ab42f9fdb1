/*
 * Collects what is needed for a new agent in one of two steps: a description to send off, or a
 * form to save. The stage comes from the opener, which also carries out every action, while the
 * typed draft is held here and reported on each change. Both steps edit the same draft, so going
 * from one to the other and back loses nothing.
 */
import { t } from "@lingui/core/macro";
import { useState } from "react";
import styled from "styled-components";
import {
  type AgentDraft,
  agentFormToProfile,
  defaultAgentForm,
  isAgentFormComplete,
} from "#shared/runtime/conversation/agents/agent-form.ts";
import type { AgentEditorStage } from "#shared/runtime/conversation/agents/agents-store.ts";
import { Button, PrimaryButton } from "../../components/button/button.tsx";
import { TextArea } from "../../components/field/text-input.ts";
import { FieldError } from "../../components/form/field-parts.tsx";
import { AgentProfileForm } from "../../components/forms/agent-profile-form.tsx";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { DialogFooter } from "./dialog-buttons.ts";

const Body = styled(ModalBody)`
  display: grid;
  gap: ${spacing.lg}px;
`;

/**
 * An error asks for a whole row of the footer, apart from the buttons.
 */
const Footer = styled(DialogFooter)`
  ${FieldError} {
    flex-basis: 100%;
  }
`;

interface AgentProfileProps extends PanelContentProps {
  /**
   * "manual" shows the form, and any other stage the description.
   */
  stage: AgentEditorStage;
  /** What was left here the last time. */
  draft: AgentDraft | null;
  /**
   * An action is being carried out. Closing, going back and switching to the form do nothing
   * meanwhile.
   */
  busy: boolean;
  /**
   * Shown in the footer of whichever step is open.
   */
  error: string | null;
}

/** A new teammate, described to the assistant or filled in by hand. Each step keeps what was typed. */
export function AgentProfile(props: AgentProfileProps) {
  const { stage, busy, error, onAction } = props;
  // The draft passed in counts only for the first render. Later ones are ignored, so the opener's
  // copy can't overwrite what is being typed.
  const [draft, setDraft] = useState(
    () => props.draft ?? { description: "", form: defaultAgentForm },
  );
  const { description, form } = draft;
  // Takes only the part that changed: typing a description leaves the form as it is, and the other
  // way round. The same object goes into the state and to the opener, which can hand it back as
  // the draft when the dialog is next opened.
  const change = (changes: Partial<AgentDraft>) => {
    const next = { ...draft, ...changes };
    setDraft(next);
    onAction({ type: "type", draft: next });
  };
  const failure = error && <FieldError role="alert">{error}</FieldError>;

  return (
    <>
      <ModalHeader title={t`New agent`} onClose={() => busy || onAction({ type: "close" })} />
      {stage === "manual" ? (
        <>
          <Body>
            <AgentProfileForm
              autoFocusName
              values={form}
              busy={busy}
              onChange={(field, value) => change({ form: { ...form, [field]: value } })}
            />
          </Body>
          <Footer key="manual">
            {failure}
            <Button disabled={busy} onClick={() => onAction({ type: "back" })}>{t`Back`}</Button>
            <PrimaryButton
              disabled={!isAgentFormComplete(form)}
              loading={busy && t`Saving…`}
              onClick={() => onAction({ type: "save", value: agentFormToProfile(form) })}
            >
              {t`Save`}
            </PrimaryButton>
          </Footer>
        </>
      ) : (
        <>
          <Body>
            <DialogText>
              {t`Describe what this agent should do and what it will be responsible for.`}
            </DialogText>
            <TextArea
              autoFocus
              value={description}
              placeholder={t`Describe your agent`}
              aria-label={t`Describe your agent`}
              disabled={busy}
              onChange={({ target }) => change({ description: target.value })}
            />
          </Body>
          <Footer key="describe">
            {failure}
            <Button disabled={busy} onClick={() => onAction({ type: "choose", stage: "manual" })}>
              {t`Set up manually`}
            </Button>
            <PrimaryButton
              disabled={!description.trim()}
              loading={busy && t`Sending…`}
              onClick={() => onAction({ type: "ask", description })}
            >
              {t`Continue`}
            </PrimaryButton>
          </Footer>
        </>
      )}
    </>
  );
}
