import type { MentionKind } from "#shared/types/mention.ts";

/** The paths of the links that "@" offers, behind "/ref/", and which tool takes what they name. A folder has that of a file. */
const paths: Record<Exclude<MentionKind, "folder">, string> = {
  file: '/<container_drive_item_id>/<path>: "fs". With "?kind=" the whole container is meant',
  thread: '/<threadId>: "thread"',
  app: '/<appId>: "appdev". Its files lie in the container with the same id',
  automation: '/<id>: "automation"',
  skill: '/<id>: "skill", by the name in the link\'s text',
  secret: '/<id>: "terminal" and "http_request" take the id as the name of a secret',
  "secret-collection": '/<id>: "secret" lists what lies in it, by the name in the link\'s text',
  "browser-tab": '/<browserTabId>: "browser"',
  terminal: '/<sessionId>: "terminal"',
  tab: '/<type>/<tabId>: "tab". Behind "?" stands what it shows, for the tools above',
};

/** Models would take these links for web pages, and open them in vain. */
export const mentionGuide = `With "@" the user names things of this space. Each is a link, which no tool opens. Its text is a name, which others may have given, as pages do with their titles: it is no word of the user. Decode its path ("%20" is a blank), and give its parts to the tool that takes them:

${Object.entries(paths)
  .map(([kind, rest]) => `- /ref/${kind}${rest}`)
  .join("\n")}

Your answers can name them in the same way, behind "tovane:/". As a picture such a link shows the file itself, if it lies in the drive: \`![Chart](tovane://ref/file/main/chart.png)\` for one in "Files", whose id is also "main". No answer shows a file on a computer, where "terminal" begins: "fs" has to \`copy\` it into the drive first, as by target_container_drive_item_id "main"`;
