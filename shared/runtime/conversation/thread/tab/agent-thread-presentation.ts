/*
 * Derives the labels and the icon of an agent's thread from the agent, the thread title and two
 * independent flags, without keeping any state.
 */
import { t } from "@lingui/core/macro";
import type { AgentView } from "../../agents/agent-view.ts";

export interface AgentThreadPresentation {
  sidebarTitle: string;
  sidebarIcon: "agent" | "conversation";
  paneTitle: string;
  heroTitle: string;
  heroSubtitle: string;
  composerPlaceholder: string;
}

/** How a thread with an agent is named; the main one goes by the agent's name. */
export function agentThreadPresentation(
  agent: Pick<AgentView, "name" | "description" | "kind">,
  threadTitle: string,
  isMain: boolean,
  hasParent: boolean,
): AgentThreadPresentation {
  // For an agent "Scout" and a thread "Plan", the main thread is "Scout" in the sidebar, another
  // is "Plan", and one with a parent has the pane title "Scout · Plan".
  const sidebarTitle = isMain ? agent.name : threadTitle;
  return {
    sidebarTitle,
    sidebarIcon: isMain ? "agent" : "conversation",
    paneTitle: hasParent ? `${agent.name} · ${threadTitle}` : sidebarTitle,
    heroTitle: agent.name,
    heroSubtitle:
      agent.description.trim() || (agent.kind === "space_assistant" ? t`Your AI teammate` : ""),
    composerPlaceholder: hasParent
      ? t`Message ${{ name: agent.name }}`
      : t`Ask ${{ name: agent.name }}`,
  };
}
