import { msg, t } from "@lingui/core/macro";
import type { JsonRecord } from "../../types/chat.ts";
import { labelText } from "../label-text.ts";
import { about, awaited, byAction, optional } from "./label-table.ts";

const secret = about((input) => labelText(input.name || input.id).trim());

export const secretActionLabel = byAction(
  {
    create: secret((name) => (name ? t`Store secret "${name}"` : t`Store secret`)),
    list: msg`List secrets`,
    delete: secret((name) => (name ? t`Delete secret "${name}"` : t`Delete secret`)),
    move: (input) =>
      t`Move secret "${labelText(input.name || input.id, "secret")}" → ${secretScope(input)}`,
    coll_create: (input) => t`Create collection "${labelText(input.name)}"`,
    coll_list: msg`List secret collections`,
    env_create: (input) => t`Create environment "${labelText(input.name)}"`,
    env_list: msg`List environments`,
  },
  (input) => t`Secret: ${labelText(input.action)}`,
);

export const apiKeyActionLabel = byAction(
  {
    create: (input) => t`Create API key "${labelText(input.name, "key")}"`,
    revoke: (input) => t`Revoke API key "${labelText(input.name, "key")}"`,
    list: msg`List API keys`,
  },
  (input) => t`API key: ${labelText(input.action)}`,
);

export const safetyActionLabel = byAction(
  {
    policies: msg`List safety policies`,
    limits: msg`List safety limits`,
    set_policy: (input) => t`Set ${policyTarget(input)} → ${awaited(input.policy)}`,
    delete_policy: (input) => t`Remove policy: ${policyTarget(input)}`,
    set_limit: (input) =>
      t`Set ${labelText(input.counterType, "limit")} threshold to ${awaited(input.threshold)}`,
    delete_limit: (input) => t`Remove limit: ${labelText(input.counterType, "limit")}`,
  },
  (input) => t`Safety: ${labelText(input.action)}`,
);

function secretScope({ collection, environment }: JsonRecord): string {
  return collection ? labelText(collection) + optional("/", environment) : "(unscoped)";
}

function policyTarget(input: JsonRecord): string {
  return labelText(input.toolId || input.tool || input.pattern || input.counterType, "setting");
}
