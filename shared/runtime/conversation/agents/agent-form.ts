/*
 * Gives an agent's profile two shapes and the ways between them. In the form every field has a
 * value, so that inputs can show it; in what is saved, null stands for a model or avatar that is
 * not set. A stored agent becomes a form, is edited there, and goes back as a profile.
 */
import { msg } from "@lingui/core/macro";
import { type AgentAvatarConfig, DEFAULT_AGENT_AVATAR } from "../../../types/avatar.ts";
import type { AgentView } from "./agent-view.ts";

/**
 * For skills and computers an empty list means all that the space has, not none.
 */
interface AgentAccess {
  skillIds: readonly string[];
  appInstallationIds: readonly string[];
  computerIds: readonly string[];
  browserProfileIds: readonly string[];
}

/** What is saved of an agent. Without an id it is a new teammate. */
export interface AgentProfileInput extends AgentAccess {
  id?: string;
  name: string;
  description: string;
  instructions: string;
  avatarUrl?: string | null;
  avatarConfig?: AgentAvatarConfig | null;
  modelId?: string | null;
  enabled?: boolean;
  memoryAccess?: string;
}

/** A drawn face, or the picture at an address. */
export type AgentAvatarMode = "tovane" | "url";

/** A profile while it is edited: it keeps both kinds of avatar, whichever is chosen. */
export interface AgentForm extends AgentAccess {
  name: string;
  description: string;
  instructions: string;
  modelId: string;
  avatarMode: AgentAvatarMode;
  avatarUrl: string;
  avatarConfig: AgentAvatarConfig;
}

/** What was typed for a new teammate, in words for the assistant and field by field. */
export interface AgentDraft {
  description: string;
  form: AgentForm;
}

export const defaultAgentForm: AgentForm = {
  name: "",
  description: "",
  instructions: "",
  modelId: "",
  avatarMode: "tovane",
  avatarUrl: "",
  avatarConfig: DEFAULT_AGENT_AVATAR,
  skillIds: [],
  appInstallationIds: [],
  computerIds: [],
  browserProfileIds: [],
};

/**
 * `msg` only describes a text, which is translated where it is shown; so these names can be made
 * on loading, whatever the language.
 */
export const agentAvatarFaceColors = {
  "#3b3b3b": msg`Dark gray`,
  "#6c5ce7": msg`Purple`,
  "#2f80ed": msg`Blue`,
  "#168c63": msg`Green`,
  "#d97706": msg`Orange`,
  "#c24178": msg`Pink`,
};
export const agentAvatarEyeColors = {
  "#f5f5f5": msg`White`,
  "#202020": msg`Black`,
  "#62d9ff": msg`Light blue`,
  "#a3e635": msg`Light green`,
  "#facc15": msg`Yellow`,
  "#f9a8d4": msg`Light pink`,
};

/**
 * Blanks alone count as missing. Instructions, model and access may stay empty.
 */
export function isAgentFormComplete({ name, description }: AgentForm): boolean {
  return name.trim() !== "" && description.trim() !== "";
}

export function agentProfileToForm(agent: AgentView): AgentForm {
  const { name, description, instructions, skillIds, appInstallationIds } = agent;
  const { computerIds, browserProfileIds, avatarUrl, avatarConfig, modelId } = agent;
  // An agent with a picture opens in "url" mode, and still gets a face to switch to: its own or
  // the default one.
  return {
    name,
    description,
    instructions,
    modelId: modelId ?? "",
    avatarMode: avatarUrl ? "url" : "tovane",
    avatarUrl: avatarUrl ?? "",
    avatarConfig: avatarConfig ?? DEFAULT_AGENT_AVATAR,
    skillIds,
    appInstallationIds,
    computerIds,
    browserProfileIds,
  };
}

export function agentFormToProfile(form: AgentForm, id?: string): AgentProfileInput {
  // The mode is no part of a profile. It only decides which avatar is kept; the other is saved as
  // null.
  const { avatarMode, ...fields } = form;
  // The spread comes first, so that the cleaned values below replace the typed ones. An address "
  // " in "url" mode is trimmed to nothing and becomes null, which leaves no avatar at all.
  // Description and instructions go as typed.
  return {
    ...fields,
    ...(id && { id }),
    name: form.name.trim(),
    avatarUrl: (avatarMode === "url" && form.avatarUrl.trim()) || null,
    avatarConfig: avatarMode === "tovane" ? form.avatarConfig : null,
    modelId: form.modelId.trim() || null,
  };
}
