export const MEMBER_ROLES = ["admin", "member"] as const;

export type MemberRole = (typeof MEMBER_ROLES)[number];
