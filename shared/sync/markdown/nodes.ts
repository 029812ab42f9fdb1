export interface TextRange {
  start: number;
  end: number;
}

/** The part of a hit of find that lies in one text. */
export interface MarkedRange extends TextRange {
  active: boolean;
  /** The hit began in a text before this one. */
  continues?: boolean;
}

export interface TextNode {
  type: "text";
  text: string;
  marks?: MarkedRange[];
}

export interface CodeBlockNode {
  type: "code-block";
  text: string;
  language?: string;
  marks?: MarkedRange[];
  /** The text still grows. */
  hasCursor?: boolean;
}

export interface ImageNode {
  type: "image";
  src: string;
  alt: string;
}

export interface ElementNode {
  type: "element";
  /** As in HTML. The parser alone names it: raw HTML stays text. */
  tag: string;
  children: MarkdownNode[];
  /** As written, so whoever draws the link decides whether it is safe. */
  href?: string;
  /** The first number of a numbered list. */
  start?: number;
  /** The number of an item that doesn't follow from the one before it. */
  value?: number;
  align?: "left" | "center" | "right";
  /** On the items of a task list only. */
  checked?: boolean;
}

/** Never changed in place: views tell a change by identity. */
export type MarkdownNode = TextNode | CodeBlockNode | ImageNode | ElementNode | { type: "cursor" };

export function isElement(node: MarkdownNode | undefined, ...tags: string[]): node is ElementNode {
  return node?.type === "element" && tags.includes(node.tag);
}
