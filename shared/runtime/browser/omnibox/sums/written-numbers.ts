import { numberSigns } from "../../../../locale/number-texts.ts";

/** Words, which may call a function, brackets, and numbers. */
const parts = /[a-z]\w*(\s*\()?|[([{]|[)\]}]|\d[\d.,]*/gi;

/** A sum as the evaluator reads it: with a point before decimals, and nothing between thousands. */
export function readNumbers(sum: string): string {
  const { decimal, group } = numberSigns();
  const grouped = new RegExp(
    `^[1-9]\\d{0,2}([${group}]\\d{2,3})*[${group}]\\d{3}([${decimal}]\\d*)?$`,
  );
  const read = (number: string) => {
    if (grouped.test(number)) return number.replaceAll(group, "").replace(decimal, ".");
    return number.includes(group) ? number : number.replace(decimal, ".");
  };
  /** For each open bracket, whether commas part values in it. */
  const open: boolean[] = [];
  return sum.replace(parts, (part) => {
    if (/^\d/.test(part)) return open.at(-1) ? part.split(",").map(read).join(",") : read(part);
    if (/[([{]$/.test(part)) open.push(part !== "(");
    if (/^[)\]}]/.test(part)) open.pop();
    return part;
  });
}

/** Its result as people write it. A list keeps its points, beside the commas between its values. */
export function writeNumbers(result: string): string {
  if (result.includes(",")) return result;
  return result.replace(/(?<=\d)\.(?=\d)/g, numberSigns().decimal);
}
