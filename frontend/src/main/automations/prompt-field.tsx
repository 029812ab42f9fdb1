/*
 * Fits the chat composer's input into the automation form, with voice input, attached files and a
 * preview of a pressed file. The text and the files belong to the editor's prompt store; the
 * previewed file is the one thing kept here.
 */
import { t } from "@lingui/core/macro";
import { useState } from "react";
import type { AutomationEditor } from "#shared/runtime/control/automations/automation-editor.ts";
import type { PendingFile } from "#shared/runtime/files/thread-files.ts";
import { FieldCaption, FieldGroup } from "../../components/form/field-parts.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { VoiceInputButton } from "../../composer/actions/voice-input-button.tsx";
import { addComposerFiles } from "../../composer/attachments/add-composer-files.ts";
import { ChatInput } from "../../composer/chat-input.tsx";

/**
 * Fetched by a dynamic import, so the form does not have to load the preview's code along with its
 * own.
 */
const PendingFileLightbox = onDemand(
  async () => (await import("../../files/pending-file-lightbox.tsx")).PendingFileLightbox,
);

interface PromptFieldProps {
  editor: AutomationEditor;
  onSubmit(): void;
}

export function PromptField({ editor, onSubmit }: PromptFieldProps) {
  const { prompt } = editor;
  const [previewed, setPreviewed] = useState<PendingFile | null>(null);
  // They are uploaded by the editor, and what is wrong with them stands beside its other problems.
  const addFiles = (files: File[]) => {
    // Clears the complaint about earlier files. This has to come first: done after the adding has
    // begun, it could wipe out an error about the new ones.
    prompt.setError(null);
    void addComposerFiles(prompt, files);
  };
  return (
    <FieldGroup>
      <FieldCaption>{t`Prompt`}</FieldCaption>
      <ChatInput
        store={prompt}
        label={t`Prompt`}
        placeholder={t`What should Tovane do on this schedule?`}
        showNotificationPriority
        keepsModelToItself
        onSubmit={onSubmit}
        onFilesSelected={addFiles}
        onFileClick={setPreviewed}
        actions={<VoiceInputButton ownerId={editor.promptOwnerId} input={prompt} />}
      />
      {previewed && (
        <PendingFileLightbox
          file={previewed}
          onClose={() => setPreviewed(null)}
          onOpenInTab={() => editor.setAside()}
        />
      )}
    </FieldGroup>
  );
}
