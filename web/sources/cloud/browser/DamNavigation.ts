import type { DamBrowseItem } from "../../../api/damApi";
import { isUnauthorizedError } from "../../../api/errors";
import { delay } from "../../../lib/delay";
import { mayPass, retryPress, retryWithDelays } from "../../../lib/retry";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { provideSignOutCleaner } from "../../../stores/signOutCleaners";
import type { StorageProvider } from "../../../stores/vocabulary";
import { damSessionActions } from "../../../streaming/store/damSessions";
import { toast } from "../../../ui/toast";
import { withDamTokenRefresh } from "../../notes/withDamTokenRefresh";
import { jumpedEvent, loadedMoreEvent, openedEvent, trackDamBrowseEvent } from "./damBrowseEvents";
import {
  DamNavLevel,
  type DamNavState,
  forgetDamNavStates,
  listPlace,
  placeOf,
  placeOfCrumb,
  ROOT,
  readDamNavState,
  storeDamNavState,
} from "./damPlace";

const FAILED_PAGE_PAUSE_MS = 5000;
/** Some providers allow only a few requests a minute, and a search asks for every page. */
const SEARCH_DELAYS_MS = [1_000, 5_000, 15_000, 30_000];

export interface DamListing {
  place: DamNavState;
  items: readonly DamBrowseItem[];
  phase: "idle" | "loading" | "ready" | "failed";
  /** The cursor of the next page; null when everything is listed. */
  next: string | null;
  isLoadingMore: boolean;
}

interface Failure {
  log: string;
  /** Without it the failure is not shown as a notice. */
  toastGroup?: string;
}

/** Where a file was added between two requests, the second page begins with the last item of the first. */
const withoutRepeats = (items: readonly DamBrowseItem[]): DamBrowseItem[] => [
  ...new Map(items.map((item) => [`${item.type} ${item.id}`, item])).values(),
];

const keyOf = ({ breadcrumbs }: DamNavState) => breadcrumbs.map(({ id }) => id).join("/");

/**
 * Walks one provider's tree. A place that was listed before is shown at once, and read anew behind that. Every change of place begins a visit of its own, and a response that arrives
 * after the next change is dropped: it must never fill another folder.
 */
export class DamNavigation {
  readonly listing = atom<DamListing>({
    place: ROOT,
    items: [],
    phase: "idle",
    next: null,
    isLoadingMore: false,
  });
  private readonly known = new Map<string, Pick<DamListing, "items" | "next">>();
  private visit = new AbortController();
  /** The request for a page that is under way. Never rejects. */
  private request: Promise<unknown> = Promise.resolve();

  constructor(private readonly damType: StorageProvider) {
    this.change({ place: readDamNavState(damType) });
  }

  /** Lists the place that the presenter left last time. One that is gone gives way to the list of accounts. */
  async start(): Promise<void> {
    const { phase, place } = this.current;
    if (phase === "loading") return;
    const failure = { log: "[DAMBrowser] Error fetching initial data:" };
    const isListed = await this.visitPlace(place, failure);
    if (isListed === false && place.currentLevel !== DamNavLevel.ACCOUNTS) {
      await this.visitPlace(ROOT, failure);
    }
  }

  /** Opens an account, workspace, project or folder. */
  async navigateToItem(item: DamBrowseItem): Promise<void> {
    const { place } = this.current;
    const next = placeOf(item, place);
    if (!next) return;
    trackDamBrowseEvent(this.damType, ...openedEvent(place.currentLevel, item));
    await this.visitPlace(next, {
      log: "[DAMBrowser] Error navigating:",
      toastGroup: "dam-folder-load-error",
    });
  }

  async navigateToBreadcrumb(crumbIndex: number): Promise<void> {
    const place = placeOfCrumb(this.current.place, crumbIndex);
    if (!place) return;
    trackDamBrowseEvent(this.damType, ...jumpedEvent(place));
    await this.visitPlace(place, {
      log: "[DAMBrowser] Error fetching data during breadcrumb navigation:",
      toastGroup: "dam-breadcrumb-load-error",
    });
  }

  /** Does nothing at the root. */
  async navigateToParent(): Promise<void> {
    await this.navigateToBreadcrumb(this.current.place.breadcrumbs.length - 2);
  }

  async reload(): Promise<void> {
    this.known.delete(keyOf(this.current.place));
    await this.visitPlace(this.current.place, { log: "[DAMBrowser] Error loading again:" });
  }

  loadMore(): Promise<unknown> {
    const { next, isLoadingMore } = this.current;
    if (next && !isLoadingMore) this.request = this.loadPages({ isAll: false });
    return this.request;
  }

  /** Lists everything that the place holds, for a search. Never fails: the list then keeps what it had. */
  async loadAllPages(): Promise<void> {
    const visit = this.visit;
    await this.request;
    if (visit !== this.visit || !this.current.next) return;
    this.request = this.loadPages({ isAll: true });
    await this.request;
  }

  /** Drops whatever is still on its way. `start()` then lists the place anew. */
  close(): void {
    this.leave();
    this.change({ isLoadingMore: false, ...(this.current.phase === "loading" && { phase: "idle" }) });
  }

  private leave(): void {
    this.visit.abort();
    this.visit = new AbortController();
  }

  private get current(): DamListing {
    return sharedStore.get(this.listing);
  }

  private change(patch: Partial<DamListing>): void {
    sharedStore.set(this.listing, (listing) => ({ ...listing, ...patch }));
    const { phase, place, items, next } = this.current;
    if (phase === "ready") this.known.set(keyOf(place), { items, next });
  }

  private list(place: DamNavState, after?: string | null) {
    return withDamTokenRefresh(this.damType, async () => listPlace(this.damType, place, after));
  }

  /** Resolves with whether the place could be listed; with nothing when that does not matter any more. */
  private visitPlace(place: DamNavState, failure: Failure): Promise<boolean | undefined> {
    this.leave();
    storeDamNavState(this.damType, place === ROOT ? null : place);
    const known = this.known.get(keyOf(place));
    // Further pages wait until the known ones have been read.
    if (known) this.change({ place, ...known, phase: "ready", isLoadingMore: true });
    else this.change({ place, items: [], next: null, phase: "loading", isLoadingMore: false });
    const request = this.loadFirstPages(place, failure, known?.items.length);
    this.request = request;
    return request;
  }

  /** Of a known place as many as were listed. */
  private async loadFirstPages(
    place: DamNavState,
    failure: Failure,
    knownCount = 0,
  ): Promise<boolean | undefined> {
    const visit = this.visit;
    const items: DamBrowseItem[] = [];
    let next: string | null = null;
    try {
      do {
        const page = await retryPress(() => this.list(place, next), visit.signal);
        if (visit !== this.visit) return undefined;
        if (!page) {
          this.change({ phase: "ready", isLoadingMore: false });
          return false;
        }
        items.push(...page.data);
        next = page.next === next ? null : page.next || null;
      } while (next && items.length < knownCount);
      this.change({ items: withoutRepeats(items), next, phase: "ready", isLoadingMore: false });
      return true;
    } catch (error) {
      if (visit !== this.visit) return undefined;
      // What is known can still be used while the provider doesn't answer.
      const isStale = knownCount > 0 && mayPass(error);
      this.change({ isLoadingMore: false, ...(!isStale && { items: [], next: null, phase: "failed" }) });
      const isExpired = this.handle(error, isStale ? { log: failure.log } : failure);
      return isExpired || isStale ? undefined : false;
    }
  }

  private async loadPages({ isAll }: { isAll: boolean }): Promise<void> {
    const visit = this.visit;
    const { place } = this.current;
    this.change({ isLoadingMore: true });
    try {
      // Each page is listed at once: a search finds what is there, and a failure takes nothing away.
      for (let more = true; more; more = isAll && this.current.next !== null) {
        const { items, next } = this.current;
        const request = () => this.list(place, next);
        const page = await (isAll
          ? retryWithDelays(request, SEARCH_DELAYS_MS, visit.signal, mayPass)
          : request());
        if (visit !== this.visit || !page) return;
        if (!isAll) {
          const counts = { currentCount: items.length, loadedCount: page.data.length };
          trackDamBrowseEvent(this.damType, ...loadedMoreEvent(place, counts));
        }
        this.change({
          items: withoutRepeats([...items, ...page.data]),
          // A cursor that leads to itself would be followed for ever.
          next: page.next === next ? null : page.next || null,
        });
      }
      this.change({ isLoadingMore: false });
    } catch (error) {
      if (visit !== this.visit) return;
      this.handle(error, {
        log: isAll
          ? "[DAMBrowser] Error loading all pages for search:"
          : "[DAMBrowser] Error loading more data:",
      });
      // The end of the list is still in view: it would ask again at once, and again.
      if (!isAll) await delay(FAILED_PAGE_PAUSE_MS);
      if (visit === this.visit) this.change({ isLoadingMore: false });
    }
  }

  /** Returns whether the provider has ended the session, which the panel then shows in place of the list. */
  private handle(error: unknown, { log, toastGroup }: Failure): boolean {
    if (isUnauthorizedError(error)) {
      damSessionActions.setAuthFailed(this.damType, true);
      return true;
    }
    console.error(log, error);
    if (toastGroup) toast.error("Failed to load data", "Please try again.", { group: toastGroup });
    return false;
  }
}

const navigations = new Map<StorageProvider, DamNavigation>();

/** One for each provider, so that a panel that is opened again shows what it showed before. */
export function navigationOf(damType: StorageProvider): DamNavigation {
  const navigation = navigations.get(damType) ?? new DamNavigation(damType);
  navigations.set(damType, navigation);
  return navigation;
}

/** For the end of the provider's session. */
export function forgetNavigation(damType: StorageProvider): void {
  navigations.delete(damType);
  forgetDamNavStates(damType);
}

provideSignOutCleaner("damNavigations", () => navigations.clear());
