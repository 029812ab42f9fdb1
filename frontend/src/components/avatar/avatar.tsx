import type { AgentAvatarConfig } from "#shared/types/avatar.ts";
import { AgentFace, StillAgentFace } from "./agent-face.tsx";
import { LetterTile } from "./letter-tile.tsx";

interface AvatarProps {
  name: string;
  avatarUrl?: string | null;
  avatarConfig?: AgentAvatarConfig | null;
  size?: number;
  follow?: boolean;
  /** The face neither blinks nor glows. */
  still?: boolean;
}

/** A person or agent: the face it was given, else its picture, else the default face. */
export function Avatar({ name, avatarUrl, avatarConfig, size = 20, follow, still }: AvatarProps) {
  if (avatarUrl && !avatarConfig) {
    return <LetterTile seed={name} label={name} kind="user" src={avatarUrl} size={size} round />;
  }
  if (still) return <StillAgentFace config={avatarConfig} size={size} />;
  return <AgentFace config={avatarConfig} animationSeed={name} size={size} follow={follow} />;
}
