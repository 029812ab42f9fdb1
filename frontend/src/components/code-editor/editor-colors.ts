/*
 * Holds the editor's palette once for each page theme and gives out colours by role. `editorColor`
 * looks a role up in both tables and lets `themed` make one CSS value of the pair.
 */
import { themed } from "../tokens/colors.ts";

const dark = {
  background: "#1a1a1a",
  foreground: "#d4d4d4",
  selection: "#264f78",
  cursor: "#aeafad",
  activeLine: "rgba(255, 255, 255, 0.04)",
  lineNumber: "#858585",
  lineNumberActive: "#c6c6c6",
  keyword: "#569cd6",
  control: "#c586c0",
  string: "#ce9178",
  number: "#b5cea8",
  comment: "#6a9955",
  function: "#dcdcaa",
  variable: "#9cdcfe",
  type: "#4ec9b0",
  class: "#4ec9b0",
  property: "#9cdcfe",
  operator: "#d4d4d4",
  punctuation: "#d4d4d4",
  tag: "#569cd6",
  attribute: "#9cdcfe",
  regexp: "#d16969",
  url: "#3794ff",
};

/**
 * The type is taken from `dark`, so a role added there fails the type check until it has a light
 * value too.
 */
const light: typeof dark = {
  background: "#ffffff",
  foreground: "#000000",
  selection: "#add6ff",
  cursor: "#000000",
  activeLine: "rgba(0, 0, 0, 0.04)",
  lineNumber: "#1f6b83",
  lineNumberActive: "#0b216f",
  keyword: "#0000ff",
  control: "#a300cc",
  string: "#a31515",
  number: "#08714a",
  comment: "#007300",
  function: "#795e26",
  variable: "#001080",
  type: "#206b81",
  class: "#206b81",
  property: "#001080",
  operator: "#000000",
  punctuation: "#000000",
  tag: "#800000",
  attribute: "#c70000",
  regexp: "#811f3f",
  url: "#0000ff",
};

/** A colour of the palette that follows the theme, so that no code is drawn again when that changes. */
export function editorColor(role: keyof typeof dark): string {
  // For `keyword` this passes #0000ff as the light and #569cd6 as the dark value.
  return themed({ light: light[role], dark: dark[role] });
}
