/*
 * Words the labels for Git, app, app development and database calls. Finders made with about pull
 * the subject out of the input, often by looking up an id in the names that the context carries,
 * and the rows put it into a sentence. Some finders end in a general word such as "app", so their
 * rows need no second form; others can come back empty, and their rows test for that. The app
 * finder serves both the app and the app development table.
 */
import { msg, t } from "@lingui/core/macro";
import { textOf } from "../../json.ts";
import { labelText, nameOf, shortTrimmed, trimmedText, truncateLabel } from "../label-text.ts";
import { about, byAction, type LabelBuilder, otherAction } from "./label-table.ts";

/**
 * The name known for itemId beats the path, and the general word stands in when neither gives one.
 */
const repositoryName: LabelBuilder = (input, context) =>
  nameOf(input.itemId, context?.containerNames) || textOf(input.path) || t`repository`;
const repository = about(repositoryName);
/**
 * Creating a branch takes it from name, switching to one takes it from branch, so the two finders
 * can't be merged.
 */
const newBranch = about((input) => labelText(input.name));
const branch = about((input) => labelText(input.branch));

export const gitActionLabel = byAction(
  {
    // A local path is shown in preference to the repository URL.
    connect: (input) => {
      const target = labelText(input.path || input.repoUrl);
      return t`Connect Git repository ${target}`;
    },
    status: repository((target) => t`Check Git status ${target}`),
    files: repository((target) => t`List changed files ${target}`),
    // Unlike the rows around it, a diff prefers the path over the repository's name. The fallback
    // is an argument, so it is worked out even when the path is used.
    diff: (input, context) => {
      const target = labelText(input.path, repositoryName(input, context));
      return t`Show Git diff ${target}`;
    },
    pull: repository((target) => t`Pull Git repository ${target}`),
    commit: repository((target) => t`Commit Git changes ${target}`),
    revert: repository((target) => t`Revert Git changes ${target}`),
    push: repository((target) => t`Push Git repository ${target}`),
    branch: newBranch((branch) => t`Create Git branch ${branch}`),
    switch: branch((branch) => t`Switch Git branch ${branch}`),
    branches: repository((target) => t`List Git branches ${target}`),
    pr: repository((target) => t`Create pull request ${target}`),
  },
  msg`Git operation`,
);

/**
 * The URL comes first here, and there is no general word: without a URL or a known name the
 * subtitle stays empty.
 */
export const gitSubtitle: LabelBuilder = (input, context) =>
  textOf(input.repoUrl) ?? nameOf(input.itemId, context?.containerNames) ?? "";

/**
 * Names given in the input beat the one looked up by appId.
 */
const app = about(
  (input, context) =>
    trimmedText(input.appName) ||
    trimmedText(input.name) ||
    nameOf(input.appId, context?.containerNames) ||
    t`app`,
);

export const appActionLabel = byAction(
  {
    create: app((name) => t`Create app ${name}`),
    delete: app((name) => t`Delete ${name}`),
    list: msg`List apps`,
    // Without a query the call is worded as browsing.
    search: (input) => {
      const query = shortTrimmed(input.query, 25);
      return query ? t`Search apps for "${query}"` : t`Browse apps`;
    },
    get: msg`Get app details`,
  },
  otherAction((action) => t`App: ${action}`),
);

const component = about((input) => labelText(input.componentName));
const codeQuery = about((input) => truncateLabel(input.query, 25));
/**
 * Gives three parts as one subject, and each row takes what it needs. { path: "a.ts" } alone reads
 * "Read a.ts from template". The query has no general word to stand in for it.
 */
const inTemplate = about(({ template, path, query }) => ({
  template: labelText(template, t`template`),
  path: labelText(path, t`file`),
  query: labelText(query),
}));

/**
 * The draft rows speak of a component and drop the name when it is missing, while the rows made
 * with app have a word to fall back on.
 */
export const appdevActionLabel = byAction(
  {
    code_search: codeQuery((query) => t`Search app code for "${query}"`),
    publish: app((name) => t`Publish ${name}`),
    release_status: app((name) => t`Release status: ${name}`),
    draft_start: component((name) => (name ? t`Start draft: ${name}` : t`Start draft`)),
    draft_stop: component((name) => (name ? t`Stop draft: ${name}` : t`Stop draft`)),
    draft_restart: component((name) => (name ? t`Restart draft: ${name}` : t`Restart draft`)),
    draft_status: component((name) => (name ? t`Draft status: ${name}` : t`Draft status`)),
    draft_logs: component((name) => (name ? t`Draft logs: ${name}` : t`Draft logs`)),
    draft_stop_blockers: msg`Stop draft blockers`,
    visibility: app((name) => t`Set ${name} public access`),
    check: app((name) => t`Check ${name}`),
    link: app((name) => t`Link checkout to ${name}`),
    clone: app((name) => t`Clone ${name} to a computer`),
    tpl_list: msg`List app templates`,
    tpl_tree: inTemplate(({ template }) => t`Get file tree for ${template}`),
    tpl_read: inTemplate(({ path, template }) => t`Read ${path} from ${template}`),
    tpl_search: inTemplate(({ query, template }) => t`Search ${template} for "${query}"`),
  },
  otherAction((action) => t`App dev: ${action}`),
);

/**
 * A name in the input wins over the one known for databaseId. Neither may be there, which is why
 * the rows have two forms.
 */
const database = about(
  (input, context) => shortTrimmed(input.name) ?? nameOf(input.databaseId, context?.databaseNames),
);

export const databaseActionLabel = byAction(
  {
    create: database((name) => (name ? t`Create database ${name}` : t`Create database`)),
    // Mentions just the new name; databaseId isn't looked up.
    rename: (input) => {
      const newName = shortTrimmed(input.newName);
      return newName ? t`Rename database to ${newName}` : t`Rename database`;
    },
    connect: msg`Connect app to database`,
    rotate_credentials: database((name) =>
      name ? t`Reset database credentials for ${name}` : t`Reset database credentials`,
    ),
    delete: database((name) => (name ? t`Delete database ${name}` : t`Delete database`)),
    list: msg`List databases`,
    enable_realtime: msg`Enable realtime database sync`,
    disable_realtime: msg`Disable realtime database sync`,
    // Not translated, so it reads the same in each language. The cut is plain and leaves no mark:
    // at most 60 characters of SQL follow the prefix of 5, so the label is 65 long at most.
    exec: (input) => `SQL: ${labelText(input.sql).slice(0, 60)}`,
  },
  otherAction((action) => t`Database: ${action}`),
);
