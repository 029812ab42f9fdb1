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
  const agent = checkedValues(agents, profile);
  const { name, modelId } = agent;
  const time = Date.now();

  if (profile.id) {
    const statements = [
      reviseAgent(profile.id, toColumns(agent)),
      sql`UPDATE threads SET title = ${name}, model_id = ${modelId}, updated_at = ${time}
        WHERE agent_id = ${profile.id} AND is_main = 1`,
    ];
    await writeAll(db, statements);
    return { agentId: profile.id, threadId: null };
  }

  const agentId = crypto.randomUUID();
  const threadId = await agentMainThreadId(spaceId, userId, agentId);
  if (userId !== session.user?.id) throw new Error(t`Sign in and choose a space`);
  const statements = [
    insertAgent({ ...agent, id: agentId, spaceId, kind: "custom", time }),
    ...ensureMainThread({ id: threadId, title: name, spaceId, userId, agentId, modelId, time }),
  ];
  await writeAll(db, statements);
  return { agentId, threadId };
}

/** Begins with the stored row, since this page may not have heard of the last change yet. */
export async function editAgent(
  runtime: AppRuntime,
  agentId: string,
  edit: (stored: AgentForm) => Partial<AgentForm>,
) {
  const [row] = await runtime.db.getAll(...selectAgent(agentId));
  if (!row) throw new Error(`Agent ${agentId} is not in this space`);
  const agent = toAgentView(row);
  const stored = agentProfileToForm(agent);
  const profile = agentFormToProfile({ ...stored, ...edit(stored) }, agentId);
  await saveAgent(runtime, { ...profile, enabled: agent.enabled });
}

export async function grantApps(runtime: AppRuntime, agentId: string, ids: readonly string[]) {
  const granted = runtime.agents.agentById(agentId)?.appInstallationIds;
  if (!granted) throw new Error(`Agent ${agentId} is not in this space`);
  const all = [...new Set([...granted, ...ids])];
  if (all.length <= granted.length) return;
  await runtime.db.execute(...reviseAgent(agentId, { app_installation_ids: JSON.stringify(all) }));
}

/** Done once the request is a stored message of the assistant's main thread. */
export async function askForTeammate({ agents, panes }: AppRuntime, description: string) {
  if (!agents.spaceAssistant) throw new Error(t`Tovane is still syncing`);
  const threadId = await agents.showInChats(agents.spaceAssistant.id);
  await panes.chat.tabs.threadContents.load();
  const thread = panes.chat.tab?.content;
  if (thread?.threadId !== threadId) throw new Error(t`Tovane is still syncing`);
  const text = [teammateRequest, description, teammateAdvice].join("\n\n");
  if (!(await thread.startTurn({ text }))) throw new Error(t`Could not send the request to Tovane`);
}

function checkedValues(agents: AppRuntime["agents"], profile: AgentProfileInput) {
  const name = profile.name.trim().replace(/\s+/g, " ");
  const isTaken = agents.agents.some(
    (other) => other.id !== profile.id && other.name.toLowerCase() === name.toLowerCase(),
  );
  if (isTaken) throw new Error(t`An agent with this name already exists in this space.`);
  const description = profile.description.trim();
  if (!description) throw new Error(t`Add a short description of what this agent is for.`);

  const face = profile.avatarConfig ?? (profile.avatarUrl ? null : DEFAULT_AGENT_AVATAR);
  return {
    name,
    avatarUrl: profile.avatarUrl || null,
    avatarConfig: face && JSON.stringify(face),
    description,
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

function toColumns(agent: ReturnType<typeof checkedValues>) {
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
