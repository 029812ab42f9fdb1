import { useEffect, useRef } from "react";
import styled from "styled-components";
import { spacing } from "../tokens/sizes.ts";
import { FieldError } from "./field-parts.tsx";

const ErrorLine = styled(FieldError)`
  scroll-margin: ${spacing.xl}px;
`;

/** Comes into view in a form that is longer than the dialog. */
export function FormError({ text }: { text: string | null | undefined }) {
  const line = useRef<HTMLDivElement>(null);

  // A field that gets the keyboard back may grow first.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another error
  useEffect(() => {
    const scroll = () => line.current?.scrollIntoView({ block: "nearest" });
    const frame = requestAnimationFrame(scroll);
    return () => cancelAnimationFrame(frame);
  }, [text]);

  return text ? (
    <ErrorLine ref={line} role="alert">
      {text}
    </ErrorLine>
  ) : null;
}
