/*
 * Lays out a skill as a form: description and files in a sidebar, then name, activation and
 * instructions in the main column. One SkillFile made from the tab's content is shared by these
 * fields, which read from it and write back through its update methods. Observers then show the
 * new values. The layout follows the width of the page rather than the window.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { SkillFile } from "#shared/runtime/files/open-file/skills/skill-file.ts";
import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { bodyLineHeight, fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { SkillDescription } from "./skill-description.tsx";
import { SkillFiles } from "./skill-files.tsx";
import { SkillInstructions } from "./skill-instructions.tsx";

/**
 * The container that the width queries below measure. A page 700px wide stacks its columns even in
 * a window of 1400px.
 */
const Page = styled.div`
  flex: 1;
  min-height: 0;
  container-type: inline-size;
`;

const Columns = styled.div`
  display: flex;
  height: 100%;

  @container (max-width: 720px) {
    flex-direction: column;
  }
`;

/**
 * Beside the main part it has a fixed width; stacked above it, a height limit instead, so that it
 * can't push the instructions out of sight.
 */
const Sidebar = styled.aside`
  display: flex;
  flex: none;
  flex-direction: column;
  width: 260px;
  overflow-y: auto;
  border-right: 1px solid var(--border);
  background: var(--bg-sidebar);

  @container (max-width: 720px) {
    width: auto;
    max-height: 280px;
    border-right: 0;
    border-bottom: 1px solid var(--border);
  }
`;

/**
 * The zero minimums let it shrink below its content in either direction of the columns, so that it
 * scrolls here and doesn't stretch the page.
 */
const Main = styled.div`
  flex: 1;
  min-width: 0;
  min-height: 0;
  overflow-y: auto;
`;

const Column = styled.div`
  display: flex;
  flex-direction: column;
  align-items: flex-start;
  gap: ${spacing.xl}px;
  box-sizing: border-box;
  max-width: 800px;
  min-height: 100%;
  margin: 0 auto;
  padding: 24px;

  @container (max-width: 400px) {
    padding: ${spacing.lg}px;
  }
`;

const NameInput = styled.input`
  width: 100%;
  padding: 0;
  border: 0;
  outline: none;
  background: transparent;
  color: var(--text-primary);
  font-size: 24px;
  font-weight: 600;

  &::placeholder {
    color: var(--text-muted);
  }
`;

const Hint = styled.p`
  margin: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
`;

/** What makes up a skill, each in a field of its own. */
export const SkillForm = observer(function SkillForm({ tab }: { tab: FileTab }) {
  // Made on the first render and kept for this mount, so the form has to be mounted anew for
  // another tab.
  const [skill] = useState(() => new SkillFile(tab.content));
  // Covers the description, name and activation. The instructions follow readOnly alone, so they
  // stay open to editing when the fields can't be changed, as the hint says.
  const disabled = tab.content.readOnly || !skill.hasEditableFields;
  const activation = skill.skillIsAlwaysActive ? "always" : "described";
  return (
    <Page data-allow-shell-tab-focus="true">
      <Columns>
        <Sidebar>
          <SkillDescription skill={skill} disabled={disabled} />
          <SkillFiles content={tab.content} />
        </Sidebar>
        <Main>
          <Column>
            <NameInput
              value={skill.skillName}
              disabled={disabled}
              spellCheck={false}
              placeholder={t`Skill name`}
              aria-label={t`Skill name`}
              maxLength={maxNameLength}
              onChange={({ target }) => skill.updateSkillField("name", target.value)}
            />
            <SegmentedControl
              size="small"
              value={activation}
              onChange={(chosen) => {
                // Choosing the current option again must not write to the skill.
                if (chosen === activation) return;
                // Fields are written as text: "always" gives "true", "described" gives "false".
                skill.updateSkillField("alwaysActive", String(chosen === "always"));
              }}
              options={[
                {
                  id: "always",
                  label: t`Always active`,
                  tooltip: t`Injected into every AI conversation`,
                  disabled,
                },
                {
                  id: "described",
                  label: t`Based on description`,
                  tooltip: t`AI decides when to use this skill from the When to use text`,
                  disabled,
                },
              ]}
            />
            {!skill.hasEditableFields && (
              <Hint>{t`These fields can only be changed in the text below.`}</Hint>
            )}
            <SkillInstructions tab={tab} skill={skill} />
          </Column>
        </Main>
      </Columns>
    </Page>
  );
});
