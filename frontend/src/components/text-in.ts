import { Children, isValidElement, type ReactNode } from "react";

/** The text of a node, without the elements around it. */
export function textIn(node: ReactNode): string {
  const pieces = Children.toArray(node).map((piece) => {
    if (isValidElement<{ children?: ReactNode }>(piece)) return textIn(piece.props.children);
    return typeof piece === "object" ? "" : String(piece);
  });
  return pieces.join("");
}
