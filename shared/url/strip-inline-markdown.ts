import { classifyInput } from "./typed-address.ts";

/** A typed text without its marks. An address keeps them all: `example.com/__init__.py`. */
export function stripInlineMarkdown(text: string): string {
  if (classifyInput(text) === "browse" && !/^\s*[[*_~`]/.test(text)) return text;
  return text
    .replace(/\[([^[\]]*)\]\([^)]*\)/g, "$1")
    .replace(/(\*\*|__)(.+?)\1/g, "$2")
    .replace(/~~(.+?)~~/g, "$1")
    .replace(/`([^`]+)`/g, "$1");
}
