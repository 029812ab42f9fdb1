import { z } from "zod";
import { branchIn } from "../../../git/checkout/git-folder.ts";
import { findCredential } from "../../../git/connecting/git-credentials.ts";
import { serverOf } from "../../../git/connecting/remote-address.ts";
import { allowButton } from "../ordinary-script.ts";
import { hasComputers } from "./computer-facts.ts";
import { action, type CallContext, nameInSpace, optionalId, type Tool } from "./tool.ts";

const itemId = z.string().describe("The repository's container in the drive");

interface Status {
  ahead: number;
  behind: number;
  operation: string | null;
  files: { path: string; status?: string }[];
}

export const git: Tool = {
  name: "git",
  about:
    "The Git repositories of the drive. For all else, such as diffs, run `git` in the terminal, beginning in the repository's container.",
  isOffered: hasComputers,
  actions: {
    connect: action({
      about: "clones a repository into the drive",
      input: {
        repoUrl: z.string().min(1),
        path: z.string().min(1).describe("The name that it gets in the drive"),
        credentialId: optionalId.describe("A secret that opens it, if it is private"),
        computerId: optionalId.describe("Where its files lie"),
      },
      async run({ repoUrl, path, credentialId, computerId }, call) {
        const { cloudComputers } = call.service;
        if (credentialId) requireCredential(credentialId, repoUrl, call);
        const { id } = await call.ask<{ id: string }>(
          `POST /spaces/${call.message.spaceId}/git/connect`,
          {
            repoUrl,
            path,
            authMode: credentialId ? "credential" : "public",
            credentialId,
            checkoutComputerId: computerId ?? cloudComputers.ensure(call.message.spaceId),
          },
        );
        return `${path} is being cloned, as the container ${id}.`;
      },
    }),
    status: action({
      about: "the branch, and how far it is from the remote one",
      onlyReads: () => true,
      input: { itemId },
      async run({ itemId }, call) {
        const { ahead, behind, operation, files } = await repositoryStatus(itemId, call, true);
        const branch = call.service.rows.read("drive_items", itemId)?.branch;
        const middle = operation ? `, in the middle of a ${operation}` : "";
        return `On ${branch}, ${ahead} commits ahead and ${behind} behind, ${files.length} changed files${middle}.`;
      },
    }),
    files: action({
      about: "the changed files",
      onlyReads: () => true,
      input: { itemId },
      async run({ itemId }, call) {
        const { files } = await repositoryStatus(itemId, call);
        const lines = files.map((file) => JSON.stringify(file));
        return { content: lines.join("\n") || "Nothing has changed.", total: lines.length };
      },
    }),
    pull: action({
      about: "brings what others have pushed",
      input: { itemId },
      run: async ({ itemId }, call) => JSON.stringify(await ask("POST", itemId, "pull", call)),
    }),
    commit: action({
      about:
        "commits what has changed, but for new versions of submodules, which have to be named. In an app it is also pushed, so go on with a new commit, and never amend it",
      input: {
        itemId,
        message: z.string().trim().min(1),
        files: z.array(z.string()).optional().describe("Files, folders or submodules"),
      },
      async run({ itemId, ...commit }, call) {
        await ask("POST", itemId, "commit", call, commit);
        return "Committed";
      },
    }),
    push: action({
      about: "sends the commits to the remote repository",
      input: { itemId },
      consequence({ itemId }, call) {
        const name = nameInSpace("drive_items", itemId, call);
        const { folder } = call.service.containers.find(call.message.spaceId, itemId) ?? {};
        const branch = folder && branchIn(folder);
        const commits = branch ? `commits of the branch "${branch}"` : "commits";
        return `The ${commits} of "${name}" would reach its remote repository.`;
      },
      async run({ itemId }, call) {
        await ask("POST", itemId, "push", call);
        return "Pushed";
      },
    }),
    branch: action({
      about: "begins a new branch here",
      input: { itemId, name: z.string().min(1) },
      async run({ itemId, name }, call) {
        await ask("POST", itemId, "switch", call, { branch: name, newBranch: name });
        return `On the new branch ${name}`;
      },
    }),
    switch: action({
      about: "goes to another branch",
      input: { itemId, branch: z.string().min(1) },
      async run({ itemId, branch }, call) {
        await ask("POST", itemId, "switch", call, { branch });
        return `On ${branch}`;
      },
    }),
  },
};

/** A new one goes to whatever server it is first used for, and any text that the agent has read may have named that. */
function requireCredential(id: string, repoUrl: string, call: CallContext) {
  const credential = findCredential(call.service, call.message.spaceId, id);
  const server = serverOf(repoUrl.trim());
  // Then the clone is refused anyway.
  if (!credential || !server) return;
  call.requireGrant({
    title: `Send the secret "${credential.name}"?`,
    description: `It would open a repository of ${server}.`,
    elements: allowButton,
    grant: `secret ${JSON.stringify([id, "git", server])}`,
  });
}

export function repositoryStatus(
  itemId: string,
  call: CallContext,
  asksRemote = false,
): Promise<Status> {
  return ask("GET", itemId, `status${asksRemote ? "?fetch=1" : ""}`, call);
}

function ask<Answer>(
  method: string,
  itemId: string,
  step: string,
  { ask, message }: CallContext,
  body?: object,
): Promise<Answer> {
  const place = `/spaces/${message.spaceId}/git/${encodeURIComponent(itemId)}`;
  return ask(`${method} ${place}/${step}`, body);
}
