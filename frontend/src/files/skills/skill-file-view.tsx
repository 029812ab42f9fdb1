/*
 * Sets the file header above either the source editor or the skill form. The tab holds the mode:
 * the toggle writes it, and this view follows as an observer. Any mode but "source" shows the
 * form. Switching unmounts one side, so the form builds its skill object again from the tab's
 * content when it returns.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { SourceEditor } from "../editor/source-file-view.tsx";
import { useFileEditor } from "../editor/use-file-editor.ts";
import { FileHeader } from "../header/file-header.tsx";
import { SourcePreviewToggle } from "../header/source-preview-toggle.tsx";
import { SkillForm } from "./skill-form.tsx";
import { SkillLocationBreadcrumb } from "./skill-location-breadcrumb.tsx";

/** A skill as a form, or as the text of its file. */
export const SkillFileView = observer(function SkillFileView({ tab }: { tab: FileTab }) {
  const { handleSave } = useFileEditor(tab);
  return (
    <>
      <FileHeader
        tab={tab}
        onSave={handleSave}
        breadcrumb={<SkillLocationBreadcrumb tab={tab} />}
        actions={
          <SourcePreviewToggle
            value={tab.editorMode}
            onChange={(mode) => tab.setEditorMode(mode)}
            previewLabel={t`Skill`}
          />
        }
      />
      {tab.editorMode === "source" ? <SourceEditor tab={tab} /> : <SkillForm tab={tab} />}
    </>
  );
});
