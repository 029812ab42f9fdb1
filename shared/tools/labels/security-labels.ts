/*
 * Turns calls about secrets, API keys and safety settings into the texts shown for them, with a
 * table for each of the three areas. An entry is either a fixed message or a function of the
 * call's input. The small readers built with `about` pick the fields out of that input, so that
 * entries on the same subject share one rule for names and fallbacks. The last argument of each
 * table words an action by its own name.
 */
import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import { labelText } from "../label-text.ts";
import { about, awaited, byAction, optional, otherAction } from "./label-table.ts";

/**
 * Gives an empty name when the input has neither a name nor an id. The entries for create and
 * delete test for that, and then leave out the quotes.
 */
const secret = about((input) => labelText(input.name || input.id).trim());

export const secretActionLabel = byAction(
  {
    create: secret((name) => (name ? t`Store secret "${name}"` : t`Store secret`)),
    list: msg`List secrets`,
    connect: secret((name) => t`Connect app to secret "${name}"`),
    delete: secret((name) => (name ? t`Delete secret "${name}"` : t`Delete secret`)),
    move: (input) => {
      // Has its own fallback word, because the sentence needs a name before the arrow.
      const name = labelText(input.name || input.id, t`secret`);
      const scope = secretScope(input);
      return t`Move secret "${name}" → ${scope}`;
    },
    coll_create: secret((name) => t`Create collection "${name}"`),
    coll_list: msg`List secret collections`,
    env_create: secret((name) => t`Create environment "${name}"`),
    env_list: msg`List environments`,
  },
  otherAction((action) => t`Secret: ${action}`),
);

const apiKey = about((input) => labelText(input.name, t`key`));

export const apiKeyActionLabel = byAction(
  {
    create: apiKey((name) => t`Create API key "${name}"`),
    revoke: apiKey((name) => t`Revoke API key "${name}"`),
    list: msg`List API keys`,
  },
  otherAction((action) => t`API key: ${action}`),
);

/**
 * The first filled field wins: with both a `toolId` and a `pattern`, the label names the tool.
 */
const policy = about((input) => ({
  target: labelText(input.toolId || input.tool || input.pattern || input.counterType, t`setting`),
  answer: awaited(input.policy),
}));
const limit = about((input) => ({
  name: labelText(input.counterType, t`limit`),
  threshold: awaited(input.threshold),
}));

export const safetyActionLabel = byAction(
  {
    policies: msg`List safety policies`,
    limits: msg`List safety limits`,
    set_policy: policy(({ target, answer }) => t`Set ${target} → ${answer}`),
    delete_policy: policy(({ target }) => t`Remove policy: ${target}`),
    set_limit: limit(({ name, threshold }) => t`Set ${name} threshold to ${threshold}`),
    delete_limit: limit(({ name }) => t`Remove limit: ${name}`),
  },
  otherAction((action) => t`Safety: ${action}`),
);

function secretScope({ collection, environment }: JsonRecord): string {
  // An environment counts only within a collection: { environment: "prod" } alone still reads as
  // unscoped.
  return collection ? labelText(collection) + optional("/", environment) : t`(unscoped)`;
}
