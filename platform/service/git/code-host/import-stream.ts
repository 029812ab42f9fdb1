/** A commit that a new repository has from the start. */
export interface FirstCommit {
  branch: string;
  /** The branch that it begins at, for the first commit of another one. */
  from?: string;
  message: string;
  /** As "Name <address>". */
  author?: string;
  /** Milliseconds since 1970. */
  time: number;
  /** The texts of the files that it changes, by their paths. */
  files: Record<string, string>;
}

const defaultAuthor = "Acme <team@acme.example>";

/** Commits in the form that `git fast-import` reads. */
export function importStream(commits: readonly FirstCommit[]): string {
  return commits
    .map(({ author = defaultAuthor, branch, from, message, time, files }) =>
      [
        `commit refs/heads/${branch}`,
        `committer ${author} ${Math.floor(time / 1000)} +0000`,
        data(message),
        ...(from ? [`from refs/heads/${from}`] : []),
        ...Object.entries(files).map(([path, text]) => `M 100644 inline ${path}\n${data(text)}`),
        "",
      ].join("\n"),
    )
    .join("\n");
}

function data(text: string): string {
  return `data ${Buffer.byteLength(text)}\n${text}`;
}
