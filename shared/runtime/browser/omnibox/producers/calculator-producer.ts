/*
 * Turns a typed sum into a pinned row that copies the result, by Enter or by hotkey. Only a text
 * that passes a cheap pattern check reaches the evaluator, between readNumbers and writeNumbers.
 * The base class decides when fetch runs and whether its answer is still shown.
 */
import { t } from "@lingui/core/macro";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import { loadMathEvaluator } from "../sums/math-evaluator.ts";
import { readNumbers, writeNumbers } from "../sums/written-numbers.ts";
import { AsyncSuggestionProducer } from "./async-producer.ts";

interface Answer {
  typed: string;
  result: string;
}

/** The result of a typed sum, to copy. */
export class CalculatorProducer extends AsyncSuggestionProducer<Answer> {
  protected async fetch(typed: string, signal: AbortSignal): Promise<Answer | null> {
    if (!looksLikeMath(typed)) return null;
    const result = await loadMathEvaluator().evaluate(readNumbers(typed), signal);
    return result === null ? null : { typed, result: writeNumbers(result) };
  }

  protected map({ typed, result }: Answer): SuggestionCandidate[] {
    return [
      {
        score: null,
        isPinned: true,
        suggestion: {
          kind: "answer",
          label: result,
          subtitle: typed,
          primary: { type: "copy", text: result },
          actions: [{ id: "copy", text: result, hotkey: "Cmd+C", label: t`Copy result` }],
        },
      },
    ];
  }
}

const currency = /\b(usd|eur|gbp|jpy|cad|aud|chf|cny|inr)\b|\b[$€£¥]\b/i;
/**
 * The hyphen stands first in the class, so it is a plain character and no range.
 */
const operator = /[-+*/^%]/;
const length = "km|m|cm|mm|mi|miles?|ft|feet|in|inch(es)?|yd|yards?";
const weight = "kg|g|mg|lbs?|oz";
const others = "c|f|k|celsius|fahrenheit|kelvin|l|ml|gal|gallons?|kb|mb|gb|tb|deg|rad";
const time = "h|hr|hours?|min|minutes?|s|sec|seconds?";
/**
 * The word bounds keep short units such as "m" or "in" from matching inside longer words.
 */
const unit = new RegExp(`\\b(${length}|${weight}|${others}|${time}|to)\\b`, "i");

/** Whether it is worth a try; most texts that pass are no sums. */
function looksLikeMath(text: string): boolean {
  // "5 km" passes by its unit and "covid-19" by its hyphen; "km" lacks a digit, and "5 usd + 1"
  // names a currency.
  return /\d/.test(text) && !currency.test(text) && (operator.test(text) || unit.test(text));
}
