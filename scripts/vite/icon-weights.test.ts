/*
 * Checks which pairs of icon and weight drawnIcons reads from the text of a module. Where a use
 * does not settle the weight, all three are expected.
 */
import { expect, test } from "vitest";
import { drawnIcons } from "./icon-weights.ts";

const all = ["regular", "bold", "fill"];

test.each([
  ["<GearIcon size={14} />", ["regular"]],
  ['<GearIcon\n  size={14}\n  weight="bold"\n/>', ["bold"]],
  ['<GearIcon weight={isOpen ? "fill" : "regular"} />', ["fill", "regular"]],
  ['<GearIcon />; <GearIcon weight="fill" />', ["regular", "fill"]],
  ["<GearIcon weight={icon.weight} />", all],
  ["<GearIcon {...props} />", all],
  ['<GearIcon onClick={() => open()} weight="fill" />', all],
  ["const icons = [GearIcon];", all],
  ["<GearIconButton />", []],
])("an icon is drawn in the weights that its uses may ask for: %s", (use, weights) => {
  // Every case shares this import, and a longer name such as GearIconButton is no use of it. The
  // order counts too: "fill" comes before "regular" where the source names it first.
  const source = `import { GearIcon } from "@phosphor-icons/react/Gear";\n${use}`;
  expect([...drawnIcons(source)]).toEqual(weights.map((weight) => ["Gear", weight]));
});

test("an icon counts by its own name where a module has renamed it", () => {
  const source = `import { PlugIcon as Plug } from "@phosphor-icons/react/Plug";\n<Plug />`;
  expect([...drawnIcons(source)]).toEqual([["Plug", "regular"]]);
});
