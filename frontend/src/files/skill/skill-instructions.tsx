import type { Text } from "@codemirror/state";
import { placeholder } from "@codemirror/view";
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useMemo, useRef } from "react";
import styled from "styled-components";
import { withoutEmptyStart } from "#shared/runtime/files/skills/frontmatter.ts";
import type { SkillFile } from "#shared/runtime/files/skills/skill-file.ts";
import type { FileTab } from "#shared/runtime/files/tab/file-tab.ts";
import { CodeEditor } from "../../components/code-editor/code-editor.tsx";
import { useFileEditor } from "../editor/use-file-editor.ts";

/** A part of the page, rather than an editor that stands in it. */
const Box = styled.div`
  width: 100%;

  .cm-gutters {
    display: none;
  }

  /* A click below a short text leads into it too. */
  && .cm-content {
    min-height: 240px;
  }

  && .cm-line {
    padding: 0;
    background: none;
  }
`;

interface SkillInstructionsProps {
  tab: FileTab;
  skill: SkillFile;
}

/** What the agent does with the skill, as source text. */
export const SkillInstructions = observer(function SkillInstructions(
  props: SkillInstructionsProps,
) {
  const { tab, skill } = props;
  const { skillBody } = skill;
  const { handleSave } = useFileEditor(tab);
  /** Empty lines at its start belong to no body, but would vanish under the caret. */
  const typed = useRef<Text | null>(null);
  const isTyped = withoutEmptyStart(`${typed.current}`) === skillBody;
  const hint = t`Write skill instructions…`;
  const extensions = useMemo(() => [placeholder(hint)], [hint]);
  return (
    <Box>
      <CodeEditor
        value={(isTyped && typed.current) || skillBody}
        onChange={(document) => {
          typed.current = document;
          skill.updateSkillBody(document.toString());
        }}
        filename={tab.content.fileName}
        lineNumbers={false}
        lineWrapping
        readOnly={tab.content.readOnly}
        onSave={handleSave}
        extraExtensions={extensions}
        height="auto"
      />
    </Box>
  );
});
