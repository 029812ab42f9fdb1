import { format } from "node:util";

/** The output also names what strangers have written, and some signs steer the terminal that shows it. */
export function printPlainErrors(): void {
  const { error } = console;
  console.error = (...values) => error(format(...values).replace(/[^\P{Cc}\n]/gu, ""));
}
