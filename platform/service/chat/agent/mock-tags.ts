/** `[mock:many-tools,30,600]` in a message has the name "many-tools" and two numbers. */
export interface MockTag {
  name: string;
  numbers: number[];
}

const tagPattern = /\[mock:([a-z-]+)((?:,[^,\]]*)*)\]/g;

export function mockTagsOf(text: string): MockTag[] {
  return Array.from(text.matchAll(tagPattern), ([, name = "", values = ""]) => ({
    name,
    numbers: (values.match(/\d+/g) ?? []).map(Number),
  }));
}

export function withoutMockTags(text: string): string {
  return text.replace(tagPattern, "").trim();
}
