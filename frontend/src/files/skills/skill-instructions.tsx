/*
 * Edits the body of a skill in the document editor, as part of the form's page. Text flows from
 * the skill into the editor and back on change, while saving goes through the tab's file editor.
 * Once a document opens, the tab learns how to read the place in it.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import type { SkillFile } from "#shared/runtime/files/open-file/skills/skill-file.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import type { OpenDocument } from "../../editor/document/document-props.ts";
import { besideDocument } from "../editor/beside-document.ts";
import { DocumentEditor } from "../editor/document-on-demand.ts";
import { goOnInEditor } from "../editor/go-on-in-editor.ts";
import { useFileEditor } from "../editor/use-file-editor.ts";

/** A part of the page, rather than an editor that stands in it. A click below a short text leads into it too. */
const Box = styled.div`
  --document-padding: 0;
  --document-min-height: 240px;
  --block-menu-left: -24px;
  width: 100%;
`;

interface SkillInstructionsProps {
  tab: FileTab;
  skill: SkillFile;
}

/** What the agent does with the skill. */
export const SkillInstructions = observer(function SkillInstructions(
  props: SkillInstructionsProps,
) {
  const { tab, skill } = props;
  const { content } = tab;
  const { handleSave } = useFileEditor(tab);
  // Stores a function, not a position, so the place is read when somebody asks. A null document
  // clears it, so the tab no longer holds on to a former one, and there is nothing to go on in.
  const goOn = (document: OpenDocument | null) => {
    tab.readPlace = document && (() => document.readPlace(0));
    if (document) goOnInEditor(tab, document);
  };
  return (
    <Box>
      <DocumentEditor
        value={skill.skillBody}
        onChange={(body) => skill.updateSkillBody(body)}
        readOnly={content.readOnly}
        label={t`Instructions`}
        placeholder={t`Write skill instructions…`}
        onSave={handleSave}
        onOpened={goOn}
        {...besideDocument(content)}
        scrollWithParent
      />
    </Box>
  );
});
