/** Whom a letter tile stands for; each kind has colours of its own. */
export type AvatarKind = "user" | "space" | "app";

/** How an agent's face is drawn; colours are "#rrggbb". */
export interface AgentAvatarConfig {
  shape: "round" | "square";
  faceColor: string;
  eyeColor: string;
}

export const DEFAULT_AGENT_AVATAR: AgentAvatarConfig = {
  shape: "round",
  faceColor: "#3b3b3b",
  eyeColor: "#f5f5f5",
};
