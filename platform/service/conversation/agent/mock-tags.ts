/** `[mock:many-tools,30,600]` in a message has the name "many-tools" and two numbers. */
export interface MockTag {
  name: string;
  numbers: number[];
  /** Such as "rich" of `[mock:history,5,rich]`. */
  words: string[];
}

const tagPattern = /\[mock:([a-z-]+)((?:,[^,\]]*)*)\]/g;

export function mockTagsOf(text: string): MockTag[] {
  return Array.from(text.matchAll(tagPattern), ([, name = "", values = ""]) => ({
    name,
    numbers: (values.match(/\d+/g) ?? []).map(Number),
    words: values.match(/[a-z]+/g) ?? [],
  }));
}

export function withoutMockTags(text: string): string {
  return text.replace(tagPattern, "").trim();
}

const tagsAtEnd = /(?:\s*\[mock:[^\]]*\]){1,8}$/;

/** Whether the tags that end a message have one of this name. */
export function endsWithMockTag(text: string, name: string): boolean {
  const [tags = ""] = tagsAtEnd.exec(text.trimEnd()) ?? [];
  return mockTagsOf(tags).some((tag) => tag.name === name);
}

export function withoutTagsAtEnd(text: string): string {
  return text.trimEnd().replace(tagsAtEnd, "");
}
