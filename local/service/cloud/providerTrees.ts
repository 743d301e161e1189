import { createHash } from "node:crypto";
import { mkdirSync, readdirSync, statSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { DamBrowseItem, DamPage } from "../../../web/api/damApi";
import { isVideoFileName } from "../../../web/lib/fileNames";
import { STORAGE_PROVIDERS } from "../../../web/stores/cloudProviders";
import { DamItemType } from "../../../web/stores/vocabulary";
import { notFound } from "../core/refusal";
import { THUMBNAIL_WIDTH } from "./convertFilm";
import type { Provider } from "./providers";
import { frameOfFilm, frameOfSample, makeClip, type SampleClip } from "./sampleClips";
import { OWN_FILES, SAMPLE_TREE, type SampleNode } from "./sampleTree";

const PAGE_SIZE = 25;
const SAMPLES_DATE = "2026-03-02T09:00:00.000Z";

interface Node {
  id: string;
  name: string;
  createdAt: string;
  /** Of an account, workspace, project or folder. */
  children?: Node[];
  /** Where the file lies, or will lie once somebody asks for it. */
  path: string;
  clip?: SampleClip;
}

export type ProviderFile = Pick<Node, "id" | "name" | "createdAt">;

/** What the providers hold: the same samples, and what somebody put into the provider's folder on disk. */
export function openProviderTrees(folder: string) {
  const folderOf = (provider: Provider) => join(folder, provider);
  for (const provider of STORAGE_PROVIDERS) mkdirSync(folderOf(provider), { recursive: true });
  const thumbnails = new Map<string, Promise<Buffer>>();

  const idOf = (provider: Provider, place: string) =>
    `${provider}-${createHash("sha256").update(place).digest("hex").slice(0, 16)}`;

  function treeOf(provider: Provider): Node[] {
    let clips = 0;
    const toNode = (sample: SampleNode, parent: string): Node => {
      const place = `${parent}/${sample.name}`;
      const id = idOf(provider, place);
      const clip = sample.seconds
        ? { seconds: sample.seconds, firstNumber: 1000 * clips++, isDamaged: sample.isDamaged }
        : undefined;
      return {
        id,
        name: sample.name,
        createdAt: SAMPLES_DATE,
        path: join(folder, "samples", `${id}${extname(sample.name)}`),
        clip,
        children:
          sample.name === OWN_FILES
            ? readOwnFiles(provider, folderOf(provider), place)
            : sample.children?.map((child) => toNode(child, place)),
      };
    };
    return SAMPLE_TREE.map((account) => toNode(account, ""));
  }

  function readOwnFiles(provider: Provider, path: string, parent: string): Node[] {
    // Links are left out: they lead to where nobody said yes.
    const entries = readdirSync(path, { withFileTypes: true }).filter(
      (entry) => !entry.name.startsWith(".") && (entry.isFile() || entry.isDirectory()),
    );
    return entries.map((entry) => {
      const place = `${parent}/${entry.name}`;
      const own = join(path, entry.name);
      return {
        id: idOf(provider, place),
        name: entry.name,
        createdAt: statSync(own, { throwIfNoEntry: false })?.mtime.toISOString() ?? SAMPLES_DATE,
        path: own,
        children: entry.isDirectory() ? readOwnFiles(provider, own, place) : undefined,
      };
    });
  }

  function findNode(provider: Provider, id: string): Node {
    const search = (nodes: Node[]): Node | undefined => {
      for (const node of nodes) {
        const found = node.id === id ? node : search(node.children ?? []);
        if (found) return found;
      }
      return undefined;
    };
    const node = search(treeOf(provider));
    if (!node) throw notFound("There is no such file or folder.");
    return node;
  }

  function findFile(provider: Provider, id: string): Node {
    const node = findNode(provider, id);
    if (node.children) throw notFound("This is no file.");
    return node;
  }

  const itemOf = (provider: Provider, node: Node): DamBrowseItem => {
    const { id, name, createdAt, children } = node;
    if (children) {
      const childFolderCount = children.filter((child) => child.children).length;
      const childFileCount = children.length - childFolderCount;
      return { id, name, type: DamItemType.FOLDER, createdAt, childFolderCount, childFileCount };
    }
    return {
      id,
      name,
      type: DamItemType.FILE,
      createdAt,
      duration: node.clip?.seconds,
      fileSize: statSync(node.path, { throwIfNoEntry: false })?.size,
      ...(isVideoFileName(name) && { thumbnailUrl: `/api/v1/dam/thumbnails/${id}?damType=${provider}` }),
    };
  };

  const describe = ({ id, name, createdAt }: Node): ProviderFile => ({ id, name, createdAt });

  /** A JPEG of the frame that the film shows at this second. */
  async function frame(provider: Provider, id: string, seconds: number, width = 1280): Promise<Buffer> {
    const { path, clip } = findFile(provider, id);
    try {
      return await (clip ? frameOfSample(clip, seconds, width) : frameOfFilm(path, seconds, width));
    } catch {
      throw notFound("This file has no such picture.");
    }
  }

  return {
    folderOf,

    /** The accounts, or the children of an account, workspace, project or folder; folders first. */
    list(provider: Provider, parentId?: string, after = 0): DamPage {
      const nodes = parentId ? findNode(provider, parentId).children : treeOf(provider);
      const sorted = (nodes ?? []).toSorted(
        (a, b) => Number(!a.children) - Number(!b.children) || a.name.localeCompare(b.name, "en"),
      );
      const end = after + PAGE_SIZE;
      return {
        data: sorted.slice(after, end).map((node) => itemOf(provider, node)),
        next: end < sorted.length ? String(end) : null,
      };
    },

    file: (provider: Provider, id: string): ProviderFile => describe(findFile(provider, id)),
    /** Every video file of every account. */
    files(provider: Provider): ProviderFile[] {
      const below = (nodes: Node[]): Node[] =>
        nodes.flatMap((node) => (node.children ? below(node.children) : [node]));
      return below(treeOf(provider))
        .filter(({ name }) => isVideoFileName(name))
        .map(describe);
    },

    /** Where the file's bytes lie. A sample is made at the first call. */
    async read(provider: Provider, id: string): Promise<string> {
      const { path, clip, name } = findFile(provider, id);
      if (clip) await makeClip(path, clip);
      else if (path.startsWith(join(folder, "samples"))) await writeFile(path, `${name}\n`);
      return path;
    },

    thumbnail(provider: Provider, id: string): Promise<Buffer> {
      const { clip, createdAt } = findFile(provider, id);
      const key = `${id} ${createdAt}`;
      const thumbnail = thumbnails.get(key) ?? frame(provider, id, (clip?.seconds ?? 0) / 2, THUMBNAIL_WIDTH);
      thumbnails.set(key, thumbnail);
      return thumbnail;
    },
    frame,
  };
}

export type ProviderTrees = ReturnType<typeof openProviderTrees>;
