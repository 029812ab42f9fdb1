/**
 * Without a slash these match at any depth, and a later "!out" readmits one.
 */
export const DEFAULT_IGNORES: readonly string[] = [
  ...[".git", ".hg", ".svn", ".DS_Store", "Thumbs.db", "node_modules", ".next", ".turbo", ".cache"],
  ...["dist", "build", "out", "coverage", ".parcel-cache", ".vite", "__pycache__", ".venv"],
  ...[".idea", ".gradle"],
];
