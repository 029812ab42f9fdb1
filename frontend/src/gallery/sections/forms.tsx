/*
 * Lays out the form controls in four groups, each with just the state it needs. Static fields hold
 * none, the editable name lives in the shared gallery store, and choices and search use local
 * React state. Where several controls show the same thing they share one value, so that using one
 * moves the others. Most changes of a choice or a submit also go to the gallery log, where the
 * callbacks can be checked.
 */
import { observer } from "mobx-react-lite";
import { useState } from "react";
import styled from "styled-components";
import { agentAvatarFaceColors } from "#shared/runtime/conversation/agents/agent-form.ts";
import { fieldStyles } from "../../components/field/field-style.ts";
import { TextArea, TextInput } from "../../components/field/text-input.ts";
import { ColorSwatchPicker } from "../../components/form/color-swatch-picker.tsx";
import { CopyableValue } from "../../components/form/copyable-value.tsx";
import {
  FieldCaption,
  FieldError,
  FieldGroup,
  FieldLabel,
} from "../../components/form/field-parts.tsx";
import { InlineEditableField } from "../../components/form/inline-editable-field.tsx";
import { LoadingDots } from "../../components/form/loading-dots.tsx";
import { SearchField } from "../../components/form/search-field.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { ShowMoreList } from "../../components/form/show-more-list.tsx";
import { SwitchButton, SwitchKnob, Toggle } from "../../components/form/switches.tsx";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Column = styled.div`
  width: 280px;
`;

/**
 * A plain box with the field styles, which shows that they don't depend on an input element.
 */
const FilledBox = styled.div`
  padding: 8px;
  ${fieldStyles.filled}
`;

const OutlineBox = styled.div`
  padding: 8px;
  ${fieldStyles.outline}
`;

/**
 * Covers a segment without a count, one with a count, one whose count is zero and one that is
 * disabled. Zero is given explicitly because it is not the same as leaving the count out.
 */
const segments = [
  { id: "all", label: "All" },
  { id: "open", label: "Open", count: 12 },
  { id: "none", label: "None", count: 0 },
  { id: "off", label: "Disabled", disabled: true },
];

/**
 * The sizes are marked `as const` so that they keep their literal types, as the size prop needs.
 * The disabled input is also read-only because React warns about a value that has neither a change
 * handler nor that mark.
 */
function Fields() {
  return (
    <>
      <Sample name="TextInput">
        {(["sm", "md", "lg"] as const).map((size) => (
          <Column key={size}>
            <TextInput $size={size} placeholder={size} aria-label={size} />
          </Column>
        ))}
        <Column>
          <TextInput disabled value="Disabled" readOnly aria-label="Disabled" />
        </Column>
      </Sample>
      <Sample name="TextArea">
        <Column>
          <TextArea placeholder="Several lines" />
        </Column>
      </Sample>
      <Sample name="fieldStyles">
        <FilledBox>Filled</FilledBox>
        <OutlineBox>Outline</OutlineBox>
      </Sample>
      <Sample name="FieldLabel">
        <Column>
          <FieldGroup>
            <FieldLabel label="Address" tooltip="Where others find the app">
              <TextInput />
            </FieldLabel>
            <FieldCaption>FieldCaption</FieldCaption>
            <FieldError>FieldError: this address is taken</FieldError>
          </FieldGroup>
        </Column>
      </Sample>
    </>
  );
}

/**
 * Reads the name from the store while rendering, so it must be an observer to follow the typing.
 * Both fields below get the same value, and an edit in the first appears in the read-only second.
 */
const EditedName = observer(function EditedName() {
  const field = {
    label: "Name",
    prefix: "https://",
    suffix: ".example.com",
    value: gallery.name,
    onChange: (name: string) => gallery.setName(name),
    // The name is read when the submit happens, not taken from the render, so the log has what the
    // last change stored.
    onSubmit: () => gallery.writeLine(`submit: ${gallery.name}`),
  };
  return (
    <Sample name="InlineEditableField">
      <Column>
        <InlineEditableField {...field} editable />
      </Column>
      <Column>
        <InlineEditableField {...field} editable={false} />
      </Column>
    </Sample>
  );
});

function Choices() {
  // The controls labelled "Off" get the opposite of this value, so both looks are on view at any
  // time and a click on either swaps them.
  const [isOn, setOn] = useState(true);
  // Shared by the three sizes of the segmented control, which therefore move together.
  const [segment, setSegment] = useState("open");
  const [color, setColor] = useState("#2f80ed");
  // `isOn` keeps the value of this render even after `setOn`, so the log names the opposite. When
  // it is true, the new state is false and the line reads "switch: off".
  const flip = () => {
    setOn(!isOn);
    gallery.writeLine(`switch: ${isOn ? "off" : "on"}`);
  };
  // Logs the argument, because `color` still holds the previous choice until the next render.
  const choose = (chosen: string) => {
    setColor(chosen);
    gallery.writeLine(`colour: ${chosen}`);
  };
  return (
    <>
      <Sample name="Toggle">
        <Toggle aria-label="On" checked={isOn} onChange={flip} />
        <Toggle aria-label="Off" checked={!isOn} onChange={flip} />
        <Toggle aria-label="Disabled" checked disabled onChange={flip} />
      </Sample>
      <Sample name="SwitchButton">
        <SwitchButton aria-label="On" on={isOn} onClick={flip}>
          <SwitchKnob />
        </SwitchButton>
        <SwitchButton aria-label="Off" on={!isOn} onClick={flip}>
          <SwitchKnob />
        </SwitchButton>
      </Sample>
      <Sample name="SegmentedControl">
        {(["compact", "small", "default"] as const).map((size) => (
          <SegmentedControl
            key={size}
            size={size}
            options={segments}
            value={segment}
            onChange={(id) => {
              setSegment(id);
              gallery.writeLine(`segment: ${id}`);
            }}
          />
        ))}
      </Sample>
      <Sample name="ColorSwatchPicker">
        <ColorSwatchPicker
          label="Colour"
          colors={agentAvatarFaceColors}
          value={color}
          onChange={choose}
        />
      </Sample>
    </>
  );
}

/**
 * The list has five children against a cap of three, so two are over it. The copyable value takes
 * what it shows and what it copies separately: here the whole command is shown, but only its last
 * word is copied.
 */
function Lists() {
  const [search, setSearch] = useState("");
  return (
    <>
      <Sample name="SearchField">
        <Column>
          <SearchField value={search} onChange={setSearch} />
        </Column>
      </Sample>
      <Sample name="ShowMoreList">
        <ShowMoreList cap={3}>
          {["One", "Two", "Three", "Four", "Five"].map((name) => (
            <span key={name}>{name}</span>
          ))}
        </ShowMoreList>
      </Sample>
      <Sample name="CopyableValue">
        <Column>
          <CopyableValue text="sh install.sh --token 4f0c2b7a91d8" copy="4f0c2b7a91d8" monospace />
        </Column>
      </Sample>
      <Sample name="LoadingDots">
        <LoadingDots>Loading</LoadingDots>
      </Sample>
    </>
  );
}

/**
 * Each group is a component of its own, so typing in the search field, for one, renders `Lists`
 * again and not the others.
 */
function Content() {
  return (
    <>
      <Fields />
      <EditedName />
      <Choices />
      <Lists />
    </>
  );
}

export const section: GallerySection = { title: "Forms", Content };
