import { type ComponentProps, createContext, useContext, useId, useLayoutEffect } from "react";
import styled from "styled-components";
import { Unseen } from "../unseen.ts";

/** The elements that a screen reader reads out when the dialog opens, by their ids. */
export interface SpokenParts {
  title: readonly string[];
  text: readonly string[];
}

/** Changes them for the dialog around. */
export const DialogSpeech = createContext<(change: (parts: SpokenParts) => SpokenParts) => void>(
  () => {},
);

/** The id for an element that names the dialog, or that says what it is about. */
export function useSpokenPart(part: keyof SpokenParts): string {
  const id = useId();
  const speakFor = useContext(DialogSpeech);
  useLayoutEffect(() => {
    speakFor((parts) => ({ ...parts, [part]: [...parts[part], id] }));
    return () =>
      speakFor((parts) => ({ ...parts, [part]: parts[part].filter((other) => other !== id) }));
  }, [id, part, speakFor]);
  return id;
}

const Text = styled.p`
  color: var(--text-secondary);
  font-size: 13px;
  line-height: 1.5;
  white-space: pre-line;
  overflow-wrap: anywhere;
`;

/** What a dialog says to the user. */
export function DialogText(props: ComponentProps<"p">) {
  return <Text id={useSpokenPart("text")} {...props} />;
}

/** Names a dialog that shows no title. */
export function UnseenDialogTitle({ children }: { children: string }) {
  return (
    <Unseen as="h2" id={useSpokenPart("title")}>
      {children}
    </Unseen>
  );
}
