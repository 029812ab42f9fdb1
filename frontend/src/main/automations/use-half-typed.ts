import { type ChangeEvent, useState } from "react";

/**
 * The props of a field whose text is empty until it is whole, such as a date. What is half typed stays as it is until
 * the keyboard leaves; then the value shows again.
 */
export function useHalfTyped(value: string, onChange: (text: string) => void) {
  const [isHalfTyped, setHalfTyped] = useState(false);
  return {
    value: isHalfTyped ? "" : value,
    onChange({ target }: ChangeEvent<HTMLInputElement>) {
      setHalfTyped(!target.value);
      if (target.value) onChange(target.value);
    },
    onBlur: () => setHalfTyped(false),
  };
}
