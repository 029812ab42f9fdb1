import { type NodePath, transformAsync, types } from "@babel/core";
import linguiMacro from "@lingui/babel-plugin-lingui-macro";
import { compileMessage } from "@lingui/message-utils/compileMessage";
import type { Plugin } from "vite";
import linguiConfig from "../../lingui.config.ts";
import { isShown } from "../catalogs/merge-catalog.ts";

/**
 * Expands the message macros. The English text stays beside its id, already compiled: every piece
 * of the page brings its own English, and a message that a catalogue lacks is shown in English.
 */
export function messageMacros(): Plugin {
  return {
    name: "message-macros",
    enforce: "pre",
    transform: {
      filter: { id: /\.tsx?$/, code: /@lingui\/(core|react)\/macro/ },
      async handler(code, id) {
        const result = await transformAsync(code, {
          filename: id,
          babelrc: false,
          configFile: false,
          sourceMaps: true,
          parserOpts: {
            plugins: [
              "typescript",
              "decorators",
              "decoratorAutoAccessors",
              ...(id.endsWith("x") ? (["jsx"] as const) : []),
            ],
          },
          plugins: [[linguiMacro, { stripMessageField: false }], finishDescriptors],
        });
        return result?.code ? { code: result.code, map: result.map } : null;
      },
    },
  };
}

/** Turns a catalogue in `locales/` into a module that exports its translated messages. */
export function messageCatalogs(): Plugin {
  return {
    name: "message-catalogs",
    transform: {
      filter: { id: /\.po$/ },
      async handler(source, id) {
        const catalog = await linguiConfig.format.parse(source, {
          locale: null,
          sourceLocale: linguiConfig.sourceLocale,
          filename: id,
        });
        const messages = Object.entries(catalog)
          .filter(([, message]) => isShown(message))
          .map(([key, { translation }]) => [messageId(key), compileMessage(translation as string)]);
        const json = JSON.stringify(Object.fromEntries(messages));
        // Engines parse JSON text faster than the same object as source.
        const code = `export const messages = JSON.parse(${JSON.stringify(json)});`;
        return { code, map: null, moduleType: "js" };
      },
    },
  };
}

/** lingui 5 cuts its ids from plain base64; ours keep to the characters that are safe in a URL. */
function messageId(id: string): string {
  return id.replaceAll("+", "-").replaceAll("/", "_");
}

/** Gives each expanded message its final id and the form that lingui renders without a parser. */
function finishDescriptors() {
  return {
    visitor: {
      Program: {
        exit(program: NodePath<types.Program>) {
          program.traverse({
            CallExpression(call) {
              const [message] = call.node.arguments;
              const isMessage = message?.leadingComments?.some(({ value }) => value === "i18n");
              const translates = types.isMemberExpression(call.node.callee);
              if (!isMessage || !translates || call.getFunctionParent()) return;
              throw call.buildCodeFrameError(
                "Here a text is translated once, before the language is known: use msg, and translate it when it is shown.",
              );
            },
            ObjectProperty(property) {
              const { node, parent } = property;
              const isMessage = parent.leadingComments?.some(({ value }) => value === "i18n");
              if (!isMessage || !types.isStringLiteral(node.value)) return;
              const { value } = node.value;
              const key = types.isIdentifier(node.key) && node.key.name;
              // The id is made of the text and the context. Neither that nor a comment has a use in the page.
              if (key === "context" || key === "comment") {
                property.remove();
              } else if (key === "id") {
                node.value = types.stringLiteral(messageId(value));
              } else if (key === "message") {
                node.value = types.valueToNode(compileMessage(value));
              }
            },
          });
        },
      },
    },
  };
}
