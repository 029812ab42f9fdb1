/*
 * Carries out the writes behind creating, editing and granting, and hands a teammate request to
 * the space's assistant. Input is first normalised by `valuesOf` and mapped to columns by
 * `toColumns`. Edits of a profile then pass through `revise`, which checks them and keeps the
 * agent's main threads in step, while creation inserts agent and main thread together. Failures
 * are thrown for the caller to show.
 */
import { t } from "@lingui/core/macro";
import { agentMainThreadId } from "../../../sync/deterministic-uuid.ts";
import { insertAgent, reviseAgent, selectAgent } from "../../../sync/queries/agents.ts";
import { sql } from "../../../sync/queries/sql.ts";
import { ensureMainThread } from "../../../sync/queries/threads.ts";
import { DEFAULT_AGENT_AVATAR } from "../../../types/avatar.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import {
  type AgentForm,
  type AgentProfileInput,
  agentFormToProfile,
  agentProfileToForm,
} from "./agent-form.ts";
import { toAgentView } from "./agent-view.ts";

const teammateRequest = "Use the agent tool now to create an AI teammate from this description:";
const teammateAdvice =
  "Choose a clear name, short description, and complete instructions. Use the space default model. Select skills, app installations, computers, or browsers only when the description clearly requires one that is already available.";

export async function saveAgent(runtime: AppRuntime, profile: AgentProfileInput) {
  const { agents, db, session, space } = runtime;
  const [spaceId, userId] = [space.currentSpaceId, session.user?.id];
  if (!spaceId || !userId) throw new Error(t`Sign in and choose a space`);
  const agent = valuesOf(agents, profile);
  // An id means an edit, which writes all columns of the profile. Without one, a new agent is
  // made.
  if (profile.id) {
    await revise(runtime, profile.id, toColumns(agent));
    return { agentId: profile.id, threadId: null };
  }

  const { name, description, modelId } = agent;
  // Null because a new agent has no row of its own to leave out of the name check.
  refuseUnfit(runtime, null, { name, description });
  const time = Date.now();
  const agentId = crypto.randomUUID();
  const threadId = await agentMainThreadId(spaceId, userId, agentId);
  // Deriving the thread id is asynchronous, so the user may have changed since the first check.
  // Without this second look the agent would be written for someone no longer signed in.
  if (userId !== session.user?.id) throw new Error(t`Sign in and choose a space`);
  const statements = [
    insertAgent({ ...agent, id: agentId, spaceId, kind: "custom", time }),
    ...ensureMainThread({ id: threadId, title: name, spaceId, userId, agentId, modelId, time }),
  ];
  // Agent and main thread go in one call, with the agent first.
  await writeAll(db, statements);
  return { agentId, threadId };
}

/**
 * Begins with the stored row, since this page may not have heard of the last change yet, and writes only what differs
 * from it.
 */
export async function editAgent(
  runtime: AppRuntime,
  agentId: string,
  edit: (stored: AgentForm) => Partial<AgentForm>,
) {
  const [row] = await runtime.db.getAll(...selectAgent(agentId));
  if (!row) throw new Error(`Agent ${agentId} is not in this space`);
  const agent = toAgentView(row);
  const stored = agentProfileToForm(agent);
  // Stored and edited form take the same path, so normalising alone does not count as a change.
  // With "Ada" stored, an edit to " Ada " yields "Ada" on both sides and the name is left out.
  const columnsOf = (form: AgentForm) => {
    const profile = { ...agentFormToProfile(form, agentId), enabled: agent.enabled };
    return toColumns(valuesOf(runtime.agents, profile));
  };
  const before = Object.entries(columnsOf(stored));
  const after = Object.entries(columnsOf({ ...stored, ...edit(stored) }));
  // Compares by position, which works because `toColumns` lists its keys in one fixed order. Lists
  // are JSON text by now, so `!==` compares their content, and a new order of ids counts as a
  // change.
  const changed = after.filter(([, value], index) => value !== before[index]?.[1]);
  await revise(runtime, agentId, Object.fromEntries(changed));
}

export async function grantApps(runtime: AppRuntime, agentId: string, ids: readonly string[]) {
  const granted = runtime.agents.agentById(agentId)?.appInstallationIds;
  if (!granted) throw new Error(`Agent ${agentId} is not in this space`);
  // The set keeps first-seen order: granted ["b"] with ids ["a", "b"] gives ["b", "a"].
  const all = [...new Set([...granted, ...ids])];
  // No growth means nothing new was granted, so no write is made.
  if (all.length <= granted.length) return;
  await runtime.db.execute(...reviseAgent(agentId, { app_installation_ids: JSON.stringify(all) }));
}

/** Done once the request is a stored message of the assistant's main thread. */
export async function askForTeammate({ agents, panes }: AppRuntime, description: string) {
  if (!agents.spaceAssistant) throw new Error(t`Tovane is still syncing`);
  const threadId = await agents.showInChats(agents.spaceAssistant.id);
  await panes.chat.tabs.threadContents.load();
  const thread = panes.chat.tab?.content;
  // The user may have moved to another chat during the awaits. Sending then would put the request
  // into the wrong conversation.
  if (thread?.threadId !== threadId) throw new Error(t`Tovane is still syncing`);
  const text = [teammateRequest, description, teammateAdvice].join("\n\n");
  // A turn that did not start is turned into an error, so that the caller keeps the description.
  if (!(await thread.startTurn({ text }))) throw new Error(t`Could not send the request to Tovane`);
}

async function revise(runtime: AppRuntime, agentId: string, columns: Partial<AgentColumns>) {
  refuseUnfit(runtime, agentId, columns);
  const statements = [reviseAgent(agentId, columns)];
  const { name, model_id } = columns;
  const time = Date.now();
  // Undefined means the column is not being written, so the thread keeps its title. An unchanged
  // main thread would otherwise get a new `updated_at`.
  if (name !== undefined) {
    statements.push(sql`UPDATE threads SET title = ${name}, updated_at = ${time}
      WHERE agent_id = ${agentId} AND is_main = 1`);
  }
  // Null passes this test on purpose of the type: it clears the thread's model, while undefined
  // leaves it.
  if (model_id !== undefined) {
    statements.push(sql`UPDATE threads SET model_id = ${model_id}, updated_at = ${time}
      WHERE agent_id = ${agentId} AND is_main = 1`);
  }
  await writeAll(runtime.db, statements);
}

/** Asks only what is to be written. */
function refuseUnfit(
  { agents }: AppRuntime,
  agentId: string | null,
  { name, description }: Partial<AgentColumns>,
) {
  // The list includes deleted agents, so their names stay taken. The agent's own row is skipped,
  // which lets "Ada" become "ADA". An absent name matches nothing.
  const isTaken = agents.agents.some(
    (other) => other.id !== agentId && other.name.toLowerCase() === name?.toLowerCase(),
  );
  if (isTaken) throw new Error(t`An agent with this name already exists in this space.`);
  // An absent description passes. Blank input has been trimmed to "" before it gets here.
  if (description === "") throw new Error(t`Add a short description of what this agent is for.`);
}

type AgentColumns = ReturnType<typeof toColumns>;

/**
 * Brings a profile to its stored form: " Ada  Byron " becomes "Ada Byron", and an empty avatar URL
 * or model id becomes null. An empty memory access falls back to the agent's present one, then to
 * "write".
 */
function valuesOf(agents: AppRuntime["agents"], profile: AgentProfileInput) {
  // A given avatar config wins. Without one, a URL leaves the config null, and with neither the
  // default avatar is used.
  const face = profile.avatarConfig ?? (profile.avatarUrl ? null : DEFAULT_AGENT_AVATAR);
  return {
    name: profile.name.trim().replace(/\s+/g, " "),
    avatarUrl: profile.avatarUrl || null,
    avatarConfig: face && JSON.stringify(face),
    description: profile.description.trim(),
    instructions: profile.instructions.trim(),
    modelId: profile.modelId || null,
    skillIds: JSON.stringify(profile.skillIds),
    appInstallationIds: JSON.stringify(profile.appInstallationIds),
    computerIds: JSON.stringify(profile.computerIds),
    browserProfileIds: JSON.stringify(profile.browserProfileIds),
    enabled: profile.enabled !== false,
    memoryAccess: profile.memoryAccess || (agents.agentById(profile.id)?.memoryAccess ?? "write"),
  };
}

/**
 * Key names are the column names. `enabled` becomes 1 or 0, since `toAgentView` reads just 1 as
 * true.
 */
function toColumns(agent: ReturnType<typeof valuesOf>) {
  return {
    name: agent.name,
    avatar_url: agent.avatarUrl,
    avatar_config: agent.avatarConfig,
    description: agent.description,
    instructions: agent.instructions,
    model_id: agent.modelId,
    skill_ids: agent.skillIds,
    app_installation_ids: agent.appInstallationIds,
    computer_ids: agent.computerIds,
    browser_profile_ids: agent.browserProfileIds,
    enabled: agent.enabled ? 1 : 0,
    memory_access: agent.memoryAccess,
  };
}
