import type { Editor } from "@tiptap/core";
import { Fragment, type Mark, type Node, type Schema, Slice } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { attempt } from "#shared/attempt.ts";
import { bytesOfBase64 } from "#shared/runtime/files/open-file/content/base64.ts";
import { IMAGE_MIME_BY_EXTENSION } from "#shared/types/file-types.ts";
import { pathBeside } from "#shared/url/path-beside.ts";
import type { AddedFile, CurrentDocumentProps, DocumentProps } from "./document-props.ts";

/** Marks the step that adds files. Those that were pasted next come behind them, and what was typed meanwhile too. */
const addsFiles = "addsFiles";

/** A place in the text that stays where it is while more is written. */
interface Place {
  from: number;
  to: number;
}

/** Takes files into a document: pictures to be seen, all others by their names. They lie beside it. */
export class DocumentFiles {
  private readonly places = new Set<Place>();
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly editor: Editor,
    private readonly props: CurrentDocumentProps,
  ) {}

  get canTake(): boolean {
    return this.editor.isEditable && this.props().addFiles !== undefined;
  }

  /** Every change of the text passes here. */
  follow(transaction: Transaction) {
    const { mapping } = transaction;
    const side = transaction.getMeta(addsFiles) ? 1 : -1;
    for (const place of this.places) {
      place.from = mapping.map(place.from, side);
      place.to = mapping.map(place.to, side);
    }
  }

  async insert(files: readonly File[], place: Place = this.selected): Promise<void> {
    await this.add(files, place, (tr, added) => {
      const { schema } = this.editor;
      const nodes = added.flatMap((one) => [nodeOf(schema, one), schema.text(" ")]);
      put(tr, place, new Slice(Fragment.from(nodes.slice(0, -1)), 0, 0));
    });
  }

  /**
   * Pastes what holds pictures as text, which would make the document as large as they are, or pictures that lie beside
   * the document it is from. Answers whether there was one.
   */
  takePictures(slice: Slice, from?: DocumentProps): boolean {
    const isElsewhere = from !== undefined && from.folder !== this.props().folder;
    const addresses = addressesIn(slice).filter(
      (src) => isWrittenOut(src) || (isElsewhere && pathBeside("", src) !== null),
    );
    if (addresses.length === 0) return false;
    const files = new Map<File, string>();
    const read = async () => {
      for (const src of addresses) {
        const file = isWrittenOut(src)
          ? attempt(() => fileFrom(src))
          : await from?.readPicture?.(src).catch(() => null);
        if (file) files.set(file, src);
      }
      return [...files.keys()];
    };
    const place = this.selected;
    const isLarge = addresses.some(isWrittenOut);
    // The words may be nowhere else any more, and whoever leaves the document now would lose them.
    if (!isLarge) {
      const { view } = this.editor;
      const tr = view.state.tr.replaceSelection(slice);
      place.to = tr.mapping.map(place.to);
      view.dispatch(tr.scrollIntoView());
    }
    void this.add(read(), place, (tr, added) => {
      const addresses = new Map(added.map(({ file, address }) => [files.get(file), address]));
      if (isLarge) {
        const content = withAddresses(slice.content, addresses);
        put(tr, place, new Slice(content, slice.openStart, slice.openEnd));
        return;
      }
      tr.setMeta("addToHistory", false);
      tr.doc.nodesBetween(place.from, place.to, ({ attrs }, position) => {
        const address = addresses.get(attrs.src);
        if (address) tr.setNodeAttribute(position, "src", address);
      });
    });
    return true;
  }

  private get selected(): Place {
    const { from, to } = this.editor.state.selection;
    return { from, to };
  }

  private async add(
    files: readonly File[] | Promise<readonly File[]>,
    place: Place,
    show: (tr: Transaction, added: readonly AddedFile[]) => void,
  ): Promise<void> {
    this.places.add(place);
    const adding = this.last.then(async () => this.props().addFiles?.(await files));
    this.last = adding;
    const added = (await adding) ?? [];
    this.places.delete(place);
    // Whoever has left the document sees another view of its text by now.
    if (this.editor.isDestroyed) return;
    const { view } = this.editor;
    const { tr } = view.state;
    show(tr, added);
    view.dispatch(tr.setMeta(addsFiles, true).scrollIntoView());
    for (const { address, arrival } of added) {
      void arrival.then((isThere) => isThere || this.remove(address));
    }
  }

  /** What names a file that has not come. */
  private remove(address: string) {
    if (this.editor.isDestroyed) return;
    const { view } = this.editor;
    const { doc, tr } = view.state;
    doc.descendants((node, position) => {
      const isNamed = ({ attrs }: Node | Mark) => attrs.src === address || attrs.href === address;
      if (!isNamed(node) && !node.marks.some(isNamed)) return;
      tr.delete(tr.mapping.map(position), tr.mapping.map(position + node.nodeSize));
    });
    view.dispatch(tr);
  }
}

function put(tr: Transaction, { from, to }: Place, slice: Slice) {
  const $end = tr.doc.resolve(to);
  if ($end.parent.type.spec.code && slice.size > 0) {
    tr.insert($end.after(), tr.doc.type.schema.node("paragraph", null, slice.content));
  } else {
    tr.replaceRange(from, to, slice);
  }
}

const drawnTypes = new Set(Object.values(IMAGE_MIME_BY_EXTENSION));

function nodeOf(schema: Schema, { file, name, address }: AddedFile): Node {
  if (!drawnTypes.has(file.type))
    return schema.text(name, [schema.mark("link", { href: address })]);
  return schema.node("image", { src: address, alt: file.name.replace(/\.[^.]*$/, "") });
}

/** The address holds the picture instead of leading to it. */
const isWrittenOut = (src: string) => /^data:/i.test(src);

function addressesIn({ content }: Slice): string[] {
  const found = new Set<string>();
  content.descendants(({ type, attrs }) => {
    if (type.name === "image") found.add(attrs.src);
  });
  return [...found];
}

function fileFrom(src: string): File {
  const comma = src.indexOf(",");
  const [type = "", ...details] = src.slice("data:".length, comma).split(";");
  const data = src.slice(comma + 1);
  const bytes = details.includes("base64") ? bytesOfBase64(data) : decodeURIComponent(data);
  // Whoever wrote the page chose the type, which could else name a file of another folder.
  const [ending = ""] = /[\w-]*$/.exec(type.replace(/\+xml$/, "")) ?? [];
  return new File([bytes as BlobPart], `image.${ending.replace("jpeg", "jpg")}`, { type });
}

/** Without the written out pictures that have none. */
function withAddresses(
  fragment: Fragment,
  addresses: ReadonlyMap<string | undefined, string>,
): Fragment {
  return Fragment.from(
    fragment.content.flatMap((node) => {
      const { src } = node.attrs;
      if (node.isText) return node;
      const address = addresses.get(src);
      if (address) return node.type.create({ ...node.attrs, src: address }, null, node.marks);
      return isWrittenOut(src) ? [] : node.copy(withAddresses(node.content, addresses));
    }),
  );
}
