import type { SqlValue } from "../engine.ts";

/** A statement with its values. */
export type Statement = readonly [sql: string, params: readonly SqlValue[]];

/** A statement with its values; without SQL one of its inputs is missing, and it has no rows. */
export type Query = readonly [sql: string | null, params: readonly SqlValue[]];

/** An input that may be missing: null, nothing or the empty text. */
export type Maybe = string | null | undefined;

export const noQuery: Query = [null, []];

/** A piece of a statement, to be put into another. */
export interface Fragment {
  text: string;
  params: readonly SqlValue[];
}

/** Values are bound, each element of a list by itself; only a fragment adds to the text. */
type Input = Maybe | number | boolean | readonly (string | number)[] | Fragment;

export function fragment(texts: TemplateStringsArray, ...inputs: Input[]): Fragment {
  const pieces = inputs.map(toFragment);
  return {
    text: texts.map((text, index) => text + (pieces[index]?.text ?? "")).join(""),
    params: pieces.flatMap(({ params }) => params),
  };
}

/** A statement in which a missing value is NULL, and yes and no are 1 and 0. */
export function sql(texts: TemplateStringsArray, ...inputs: Input[]): Statement {
  const { text, params } = fragment(texts, ...inputs);
  return [text, params];
}

/** A statement that needs all its inputs: there is none while one is missing or a list is empty. */
export function sqlIfGiven(texts: TemplateStringsArray, ...inputs: Input[]): Query {
  const isMissing = (input: Input) =>
    Array.isArray(input) ? input.length === 0 : (input ?? "") === "";
  return inputs.some(isMissing) ? noQuery : sql(texts, ...inputs);
}

/** Holds when one of the conditions does. */
export function anyOf(conditions: readonly Fragment[]): Fragment {
  return {
    text: `(${conditions.map(({ text }) => `(${text})`).join(" OR ")})`,
    params: conditions.flatMap(({ params }) => params),
  };
}

/** For a column of JSON text. */
export function jsonOrNull(value: unknown): string | null {
  return value === undefined || value === null ? null : JSON.stringify(value);
}

/** The LIKE pattern that matches just this text; its statement needs `ESCAPE '\'`. */
export function escapeLike(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}

/** The LIKE pattern that matches whatever contains this text; its statement needs `ESCAPE '\'`. */
export function likeContains(text: string): string {
  return `%${escapeLike(text)}%`;
}

function toFragment(input: Input): Fragment {
  if (typeof input === "boolean") return { text: "?", params: [Number(input)] };
  if (typeof input !== "object" || input === null) return { text: "?", params: [input ?? null] };
  return "text" in input ? input : { text: input.map(() => "?").join(", "), params: input };
}
