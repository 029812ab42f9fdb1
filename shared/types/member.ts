export const memberRoles = ["admin", "member"] as const;

export type MemberRole = (typeof memberRoles)[number];
