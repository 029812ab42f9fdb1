/*
 * Lays out the fields of an agent and reports each edit as a field name with its new value. The
 * values live with the caller, and the only state here is whether the avatar editor is unfolded.
 * The avatar part shows a preview at all times and, when unfolded, either the choices for a drawn
 * face or an input for an image address. Changes to the face travel up as partial configurations
 * and are merged into the whole one on the way.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretUpIcon } from "@phosphor-icons/react/CaretUp";
import { useState } from "react";
import styled from "styled-components";
import {
  type AgentForm,
  agentAvatarEyeColors,
  agentAvatarFaceColors,
} from "#shared/runtime/conversation/agents/agent-form.ts";
import type { AgentAvatarConfig } from "#shared/types/avatar.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { AgentFace } from "../avatar/agent-face.tsx";
import { LetterTile } from "../avatar/letter-tile.tsx";
import { Button } from "../button/button.tsx";
import { TextArea, TextInput } from "../field/text-input.ts";
import { ColorSwatchPicker } from "../form/color-swatch-picker.tsx";
import { FieldCaption, FieldGroup, FieldLabel } from "../form/field-parts.tsx";
import { SegmentedControl } from "../form/segmented-control.tsx";
import { spacing } from "../tokens/sizes.ts";

/**
 * Used for the preview, for its grid column and for the indent of the editor, which have to agree.
 */
const previewSize = 68;

const Fields = styled.div`
  display: grid;
  gap: ${spacing.xl}px;
`;

const AvatarRow = styled.div`
  display: grid;
  grid-template-columns: ${previewSize}px 1fr;
  align-items: center;
  gap: ${spacing.lg}px;
`;

/**
 * The indent is the preview's column plus the gap of `AvatarRow`, so the editor starts at the left
 * edge of the button above it.
 */
const AvatarEditor = styled.div`
  display: grid;
  justify-items: start;
  gap: ${spacing.lg}px;
  padding-left: ${previewSize + spacing.lg}px;
`;

interface AgentProfileFormProps {
  values: AgentForm;
  /**
   * The type parameter ties the value to its field: a call for "avatarMode" accepts only a mode,
   * one for "avatarConfig" only a whole configuration.
   */
  onChange<Field extends keyof AgentForm>(field: Field, value: AgentForm[Field]): void;
  /** Disables the text fields. */
  busy?: boolean;
  autoFocusName?: boolean;
  /** The assistant's is the same in every space. */
  hasFixedDescription?: boolean;
}

/** Name, description, avatar and instructions of an agent. Its caller says when they are complete. */
export function AgentProfileForm(props: AgentProfileFormProps) {
  const { values, onChange, busy, autoFocusName, hasFixedDescription } = props;
  // Gives a text field its value, its disabled state and its handler under one name, so that these
  // cannot point to different fields. It is limited to the three fields that hold plain text.
  const bound = (field: "name" | "description" | "instructions") => ({
    value: values[field],
    disabled: busy,
    // Asks only for a target with a text, which lets the same handler serve the inputs and the
    // text area.
    onChange: ({ target }: { target: { value: string } }) => onChange(field, target.value),
  });
  return (
    <Fields>
      <FieldLabel label={t`Name`}>
        <TextInput
          autoFocus={autoFocusName}
          maxLength={maxNameLength}
          placeholder={t`e.g. Customer Support`}
          {...bound("name")}
        />
      </FieldLabel>
      {!hasFixedDescription && (
        <FieldLabel label={t`Description`}>
          <TextInput
            placeholder={t`What is this agent responsible for?`}
            {...bound("description")}
          />
        </FieldLabel>
      )}
      <AvatarField values={values} onChange={onChange} busy={busy} />
      <FieldLabel label={t`Instructions`}>
        <TextArea
          placeholder={t`Describe its responsibilities, tone, workflow, and when it should ask for help.`}
          {...bound("instructions")}
        />
      </FieldLabel>
    </Fields>
  );
}

/**
 * Takes the props of the whole form, since it reads several values and reports changes to three
 * fields: mode, image address and face.
 */
function AvatarField({ values, onChange, busy }: AgentProfileFormProps) {
  const [isExpanded, setExpanded] = useState(false);
  // Address and face configuration are separate values, and a change of mode reports the mode
  // alone. An empty name still gives a preview, with "agent" as the seed and "A" as the label.
  const { name, avatarMode, avatarUrl, avatarConfig } = values;
  // Decides preview, button text and editor together; any other mode is handled as an image
  // address.
  const isFace = avatarMode === "tovane";
  // The order matters: the button reads its label by position, 0 for the face and 1 for the
  // address. `as const` keeps the ids literal, so that the chosen one fits the type of
  // `avatarMode`.
  const modes = [
    { id: "tovane", label: t`Tovane face` },
    { id: "url", label: t`Image URL` },
  ] as const;
  const Caret = isExpanded ? CaretUpIcon : CaretDownIcon;

  return (
    <FieldGroup>
      <FieldCaption>{t`Avatar`}</FieldCaption>
      <AvatarRow>
        {isFace ? (
          <AgentFace follow size={previewSize} config={avatarConfig} />
        ) : (
          <LetterTile
            round
            kind="user"
            size={previewSize}
            seed={name || "agent"}
            label={name || "A"}
            src={avatarUrl}
          />
        )}
        <Button
          fullWidth
          contentAlign="between"
          right={<Caret size={12} />}
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          {modes[isFace ? 0 : 1].label}
        </Button>
      </AvatarRow>
      {isExpanded && (
        <AvatarEditor>
          <SegmentedControl
            size="small"
            options={modes}
            value={avatarMode}
            onChange={(mode) => onChange("avatarMode", mode)}
          />
          {isFace ? (
            <FaceChoices
              config={avatarConfig}
              onChange={(change) => onChange("avatarConfig", { ...avatarConfig, ...change })}
            />
          ) : (
            <TextInput
              value={avatarUrl}
              placeholder={t`Avatar URL`}
              aria-label={t`Avatar URL`}
              disabled={busy}
              onChange={({ target }) => onChange("avatarUrl", target.value)}
            />
          )}
        </AvatarEditor>
      )}
    </FieldGroup>
  );
}

interface FaceChoicesProps {
  config: AgentAvatarConfig;
  /**
   * Gets only what has changed. A click on the square shape sends `{ shape: "square" }`, and
   * `AvatarField` spreads it over the current configuration, so both colors stay as they are.
   */
  onChange(change: Partial<AgentAvatarConfig>): void;
}

/**
 * Each control sets one property and reads its selection from `config`, so nothing here has to be
 * kept in step.
 */
function FaceChoices({ config, onChange }: FaceChoicesProps) {
  return (
    <>
      <SegmentedControl
        size="compact"
        options={[
          { id: "round", label: t`Round` },
          { id: "square", label: t`Rounded square` },
        ]}
        value={config.shape}
        onChange={(shape) => onChange({ shape })}
      />
      <ColorSwatchPicker
        label={t`Face color`}
        colors={agentAvatarFaceColors}
        value={config.faceColor}
        onChange={(faceColor) => onChange({ faceColor })}
      />
      <ColorSwatchPicker
        label={t`Eye color`}
        colors={agentAvatarEyeColors}
        value={config.eyeColor}
        onChange={(eyeColor) => onChange({ eyeColor })}
      />
    </>
  );
}
