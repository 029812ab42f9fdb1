/*
 * Draws the dialog in which an automation is created or edited, and the question asked before its
 * changes are discarded. The state lives in the editor found on the runtime's automations panel:
 * the fields read their values from it and hand changes back through its setters. Saving, whether
 * by the button or from the prompt field, goes through one function that asks canSubmit first.
 * Closing is just a request to the editor, whose isOpen and isDiscardAsked then determine what is
 * on the screen.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FormEvent } from "react";
import styled from "styled-components";
import type { AutomationEditor } from "#shared/runtime/control/automations/automation-editor.ts";
import type { ScheduleKind } from "#shared/runtime/control/automations/listed-automation.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { PrimaryButton } from "../../components/button/button.tsx";
import { TextInput } from "../../components/field/text-input.ts";
import { FieldCaption, FieldError, FieldLabel } from "../../components/form/field-parts.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { nowByTheMinute } from "../../components/minute-clock.ts";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { Modal } from "../../components/modal/modal.tsx";
import { ModalFields, ModalForm, ModalHeader } from "../../components/modal/modal-header.tsx";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { Select } from "../../components/select/select.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { DateField } from "./date-field.tsx";
import { PromptField } from "./prompt-field.tsx";
import { SchedulePicker } from "./schedule-picker.tsx";
import { TimeField } from "./time-field.tsx";

/**
 * The notes, when there are some, take the free width. Without them the button is the first child
 * itself, and :not(button) keeps it from being stretched across the footer, while flex-end holds
 * it at the right.
 */
const End = styled.footer`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: flex-end;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.xl}px;
  border-top: 1px solid var(--border);

  > :first-child:not(button) {
    flex: 1;
  }
`;

const Pair = styled.div`
  display: grid;
  grid-template-columns: 1fr 1fr;
  gap: ${spacing.lg}px;
`;

interface EditorProps {
  editor: AutomationEditor;
}

/** The form for a new automation, and for changes of one, whoever has opened its editor. */
export const AutomationModal = observer(function AutomationModal() {
  // With no panel there is no editor, and nothing is drawn, the same as for an editor that is not
  // open.
  const editor = runtime.automations.panel?.editor;
  return editor?.isOpen && <OpenModal editor={editor} />;
});

/** Each part of the form draws what it shows itself, so that a key draws its own field alone. */
const OpenModal = observer(function OpenModal({ editor }: EditorProps) {
  // Shared by the modal and its header, so that both ways out ask the same. It hides nothing
  // itself: the dialog goes when isOpen turns false, and DiscardQuestion comes when isDiscardAsked
  // turns true.
  const close = () => editor.requestClose();
  return (
    <>
      <Modal pinTop maxWidth={720} onClose={close}>
        <ModalHeader
          title={editor.editingId ? t`Edit automation` : t`Create automation`}
          onClose={close}
        />
        <AutomationForm editor={editor} />
      </Modal>
      <DiscardQuestion editor={editor} />
    </>
  );
});

/**
 * Not an observer, so a value of the editor read while drawing here would not be followed. The
 * children are given the editor and read it themselves; submit may read it because it runs at the
 * press and wants the value of that moment.
 */
function AutomationForm({ editor }: EditorProps) {
  // The form passes its event, while PromptField calls this without one. Unless the default is
  // prevented, the browser would send the form itself and load the page anew.
  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    // A call from PromptField does not pass the disabled button, so the check is needed here as
    // well. Nothing waits for the promise; the fields follow the saving through isSaving.
    if (editor.canSubmit) void editor.submit();
  };
  return (
    <ModalForm noValidate onSubmit={submit}>
      <ModalFields>
        <KindField editor={editor} />
        <NameField editor={editor} />
        <TimeFields editor={editor} />
        <AgentField editor={editor} />
        <PromptField editor={editor} onSubmit={submit} />
      </ModalFields>
      <End>
        <Notes editor={editor} />
        <SubmitButton editor={editor} />
      </End>
    </ModalForm>
  );
}

const KindField = observer(function KindField({ editor }: EditorProps) {
  // Built while drawing and not once for the module, so that the labels are in the language in use
  // at that time.
  const kinds: { id: ScheduleKind; label: string }[] = [
    { id: "cron", label: t`Recurring` },
    { id: "once", label: t`One time` },
  ];
  return (
    <>
      <DialogText>
        {editor.scheduleKind === "once"
          ? t`Create a one-off automation. Tovane will run this prompt once at the time you set.`
          : t`Create a scheduled AI prompt. Tovane will run it on the schedule you set.`}
      </DialogText>
      <div>
        <SegmentedControl
          size="small"
          options={kinds}
          value={editor.scheduleKind}
          onChange={(kind) => editor.setScheduleKind(kind)}
        />
      </div>
    </>
  );
});

/**
 * Takes the keyboard on opening unless the editor asks for a time. DateField has the opposite
 * condition, so the two do not compete for it.
 */
const NameField = observer(function NameField({ editor }: EditorProps) {
  return (
    <FieldLabel label={t`Name`}>
      <TextInput
        autoFocus={!editor.asksForTime}
        placeholder={t`Daily standup`}
        maxLength={maxNameLength}
        value={editor.name}
        // A disabled field would lose the keyboard, also for the next try.
        readOnly={editor.isSaving}
        aria-disabled={editor.isSaving}
        onChange={({ target }) => editor.setName(target.value)}
      />
    </FieldLabel>
  );
});

/**
 * A single run needs one moment, which is runAt. A recurring one is described by the schedule
 * store, which SchedulePicker is handed whole.
 */
const TimeFields = observer(function TimeFields({ editor }: EditorProps) {
  const { isSaving, schedule } = editor;
  if (editor.scheduleKind === "once") return <RunAtFields editor={editor} />;
  return (
    <FieldLabel label={t`Schedule`}>
      <SchedulePicker store={schedule} disabled={isSaving} timezone={editor.timezone} />
    </FieldLabel>
  );
});

const RunAtFields = observer(function RunAtFields({ editor }: EditorProps) {
  // Date and time are two views of the one number in runAt, so both fields share its value, limit
  // and setter. Each reports a whole moment, and nothing has to be put together here.
  const field = {
    value: editor.runAt,
    min: nowByTheMinute(),
    disabled: editor.isSaving,
    onChange: (time: number) => editor.setRunAt(time),
  };
  return (
    <Pair>
      <FieldLabel label={t`Date`}>
        <DateField {...field} autoFocus={editor.asksForTime} />
      </FieldLabel>
      <FieldLabel label={t`Time`}>
        <TimeField {...field} timezone={editor.timezone} />
      </FieldLabel>
    </Pair>
  );
});

/**
 * With no agent to choose from, the select is disabled and not left to open an empty list.
 */
const AgentField = observer(function AgentField({ editor }: EditorProps) {
  const { agentOptions } = editor;
  return (
    <FieldLabel label={t`Agent`} tooltip={t`Runs post into your conversation with this agent.`}>
      <Select
        aria-label={t`Agent`}
        value={editor.selectedAgentId}
        options={agentOptions}
        placeholder="Tovane"
        disabled={editor.isSaving || agentOptions.length === 0}
        useBrowserOverlay={false}
        onChange={(agentId) => editor.setAgentId(agentId)}
      />
    </FieldLabel>
  );
});

/**
 * A problem takes the place of the note on unsaved parts. The editor's own problem comes first,
 * and an error of the prompt shows only while there is none.
 */
const Notes = observer(function Notes({ editor }: EditorProps) {
  const problem = editor.problem ?? editor.prompt.error;
  if (problem) return <FieldError role="alert">{problem}</FieldError>;
  // The labels "Name" and "Prompt" would read "Not saved yet: Name, Prompt." An empty list joins
  // to an empty string, which draws nothing, and the remark on takesOver is then left out too.
  const labels = narrowed(() => editor.unsavedLabels.join(", "));
  const takesOver = narrowed(() => editor.takesOver);
  return (
    labels && (
      <FieldCaption>
        {t`Not saved yet: ${labels}.`}
        {takesOver && ` ${t`It will run in your own conversation.`}`}
      </FieldCaption>
    )
  );
});

/**
 * Has no onClick: as a submit button it sets off the form's onSubmit, the same way as Enter in a
 * text field.
 */
const SubmitButton = observer(function SubmitButton({ editor }: EditorProps) {
  return (
    <PrimaryButton type="submit" disabled={!editor.canSubmit} loading={editor.isSaving}>
      {editor.editingId ? t`Save` : t`Create`}
    </PrimaryButton>
  );
});

/**
 * Stands beside the modal and not in place of it, so the form stays mounted beneath the question
 * and "Keep editing" returns to it as it was.
 */
const DiscardQuestion = observer(function DiscardQuestion({ editor }: EditorProps) {
  return (
    editor.isDiscardAsked && (
      <ConfirmPrompt
        danger
        title={t`Discard changes?`}
        description={t`What you have written here will be lost.`}
        confirmLabel={t`Discard`}
        cancelLabel={t`Keep editing`}
        onConfirm={() => editor.discardChanges()}
        onCancel={() => editor.keepChanges()}
      />
    )
  );
});
