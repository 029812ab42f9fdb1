import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";

/** Signs in as `<name>@test.example`, who becomes a member of the admin's space and works there. */
export async function signInAsMember(
  { url }: Pick<TestService, "url">,
  { spaceId }: TestUser,
  name: string,
): Promise<TestUser> {
  const user = await signIn(url, name);
  await ask(url, "POST /dev/spaces", { email: user.email, spaceId });
  return { ...user, spaceId };
}

/** As the admin does it in the settings. */
export async function sendAway(
  { select, url }: Pick<TestService, "select" | "url">,
  { spaceId, token }: TestUser,
  { userId }: TestUser,
): Promise<void> {
  const sql = "SELECT id FROM user_space_memberships WHERE space_id = ? AND user_id = ?";
  const [membership] = select(sql, [spaceId, userId]);
  const route = `DELETE /spaces/${spaceId}/members/${membership?.id}`;
  const { status } = await ask(url, route, null, token);
  if (status !== 200) throw new Error(`The member could not be removed: ${status}`);
}
