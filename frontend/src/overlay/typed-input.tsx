import type { ComponentProps } from "react";
import { TextArea, TextInput } from "../components/field/text-input.ts";
import { useTypedText } from "./account-gate/use-typed-text.ts";

type Typed<Props> = Omit<Props, "value" | "onChange"> & {
  value: string;
  onType(text: string): void;
};

/** A field whose text its opener keeps. */
export function TypedInput({ value, onType, ...rest }: Typed<ComponentProps<typeof TextInput>>) {
  const [text, type] = useTypedText(value, onType);
  return <TextInput {...rest} value={text} onChange={({ target }) => type(target.value)} />;
}

export function TypedArea({ value, onType, ...rest }: Typed<ComponentProps<typeof TextArea>>) {
  const [text, type] = useTypedText(value, onType);
  return <TextArea {...rest} value={text} onChange={({ target }) => type(target.value)} />;
}
