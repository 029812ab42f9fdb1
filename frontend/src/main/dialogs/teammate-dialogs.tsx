import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type {
  AgentDraft,
  AgentProfileInput,
} from "#shared/runtime/conversation/agents/agent-form.ts";
import type { AgentEditorStage } from "#shared/runtime/conversation/agents/agents-store.ts";
import { type PanelAction, PanelContentKey } from "#shared/types/overlay.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { OverlayModal } from "../../components/overlay/overlay-modal.tsx";
import { runtime } from "../../runtime.ts";

/** The shell holds them, not the sidebar: the agents' home opens them too, while that is hidden. */
export function TeammateDialogs() {
  return (
    <>
      <EditorHost />
      <DeletionHost />
    </>
  );
}

const EditorHost = observer(function EditorHost() {
  const { agents } = runtime;
  const { editorStage: stage, editorDraft: draft, saving, error } = agents;
  const onAction = (action: PanelAction) => {
    if (action.type === "close") agents.closeEditor();
    else if (action.type === "type") agents.keepDraft(action.draft as AgentDraft);
    else if (action.type === "choose") agents.setEditorStage(action.stage as AgentEditorStage);
    else if (action.type === "back") agents.setEditorStage("choose");
    else if (action.type === "ask") void agents.askTovane(String(action.description));
    else void agents.submit(action.value as AgentProfileInput);
  };
  return (
    <OverlayModal
      open={agents.editorOpen}
      contentKey={PanelContentKey.AgentProfile}
      contentProps={{ stage, draft, busy: saving, error }}
      maxWidth={stage === "manual" ? 620 : 440}
      locked={saving}
      onAction={onAction}
      onOpenChange={() => agents.closeEditor()}
    />
  );
});

const DeletionHost = observer(function DeletionHost() {
  const { deletion } = runtime.agents;
  if (!deletion.target) return null;
  const { name } = deletion.target;
  return (
    <ConfirmPrompt
      danger
      title={t`Delete "${name}"?`}
      description={
        deletion.error ??
        t`This permanently deletes the agent and all of its conversations. This cannot be undone. Type "${name}" to confirm.`
      }
      confirmLabel={t`Delete agent`}
      confirmMatch={name}
      loading={deletion.deleting}
      onConfirm={() => void deletion.confirm()}
      onCancel={() => deletion.cancel()}
    />
  );
});
