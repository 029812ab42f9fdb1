/*
 * Edits the description of a skill in a section that folds. The text lives in the skill object, so
 * folding removes the field without losing anything. It is kept to one line: Enter leaves the
 * field, and line breaks that are pasted in become spaces, so "one\ntwo" is stored as "one two".
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useState } from "react";
import styled from "styled-components";
import type { SkillFile } from "#shared/runtime/files/open-file/skills/skill-file.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { TextArea } from "../../components/field/text-input.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { PanelSectionHeader } from "./panel-section-header.tsx";

/** As high as its text, and at least three lines. */
const Description = styled(TextArea)`
  display: block;
  flex: none;
  width: calc(100% - ${2 * spacing.lg}px);
  min-height: calc(3lh + 22px);
  margin: 0 ${spacing.lg}px ${spacing.lg}px;
  field-sizing: content;
  resize: none;
`;

interface SkillDescriptionProps {
  skill: SkillFile;
  disabled: boolean;
}

/** Tells the agent when to use the skill, or what one that is always active is about. */
export const SkillDescription = observer(function SkillDescription(props: SkillDescriptionProps) {
  const { skill, disabled } = props;
  const { skillIsAlwaysActive: isAlwaysActive } = skill;
  // Local to this mount: the section starts open again whenever the form is built anew.
  const [isOpen, setOpen] = useState(true);
  // The mode changes the wording of title and placeholder; both modes edit the same description
  // field.
  const title = isAlwaysActive ? t`About` : t`When to use`;

  const leaveOnEnter = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // While an input method is composing, Enter confirms the characters and must not end the
    // editing.
    if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return;
    // Without this the key would still put a line break into the text, which onChange would turn
    // into a stray space.
    event.preventDefault();
    event.currentTarget.blur();
  };
  return (
    <>
      <PanelSectionHeader
        title={title}
        isOpen={isOpen}
        trailing={isOpen ? <CaretDownIcon size={12} /> : <CaretRightIcon size={12} />}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <Description
          aria-label={title}
          value={skill.skillDescription}
          disabled={disabled}
          spellCheck={false}
          placeholder={
            isAlwaysActive ? t`What is this skill?` : t`When should the AI use this skill?`
          }
          onChange={({ target }) =>
            skill.updateSkillField("description", target.value.replaceAll("\n", " "))
          }
          onKeyDown={leaveOnEnter}
        />
      )}
    </>
  );
});
