/** Texts for plain data with byte arrays in it, which JSON alone does not know. */
export interface ValueCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/** Pages run this function too. */
export function createValueCodec(): ValueCodec {
  // A page may replace them later on.
  const { parse, stringify } = JSON;
  // No record of the program has a member with this name.
  const bytesKey = "\0bytes";
  const toText = (bytes: Uint8Array) => {
    let text = "";
    for (let start = 0; start < bytes.length; start += 0x8000) {
      text += String.fromCharCode(...bytes.subarray(start, start + 0x8000));
    }
    return btoa(text);
  };
  const toBytes = (text: string) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));
  return {
    encode(value) {
      const text = stringify(value, function (this: Record<string, unknown>, key, shown) {
        // Some byte arrays have a text of their own by now, so this looks at the value itself.
        const own = this[key];
        if (own instanceof ArrayBuffer) return { [bytesKey]: toText(new Uint8Array(own)) };
        return own instanceof Uint8Array ? { [bytesKey]: toText(own) } : shown;
      });
      return text ?? "";
    },
    decode(text) {
      if (!text) return undefined;
      if (!text.includes("\\u0000bytes")) return parse(text);
      return parse(text, (_key, value) =>
        typeof value?.[bytesKey] === "string" ? toBytes(value[bytesKey]) : value,
      );
    },
  };
}
