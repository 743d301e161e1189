import type { AnnotationProvider } from "../../../web/stores/vocabulary";
import { notFound } from "../core/refusal";
import type { Service } from "../service";
import type { PreparationFault } from "./preparations";
import type { Provider } from "./providers";

/** What scenarios may ask of cloud storage. Listings are held back and refused with `fail`. */
export function cloudControls(
  { people, storage, cloud }: Pick<Service, "people" | "storage" | "cloud">,
  idOf: (who: string) => string,
) {
  return {
    /** Every storage connect ticket that is on its way has run out. */
    expireStorageTickets: () => storage.expireTickets(),
    /** Connects a provider without its pages. */
    connectStorage(who: string, provider: Provider) {
      const person = people.get(idOf(who));
      if (!person) throw notFound(`${who} has no account.`);
      storage.exchange(storage.newSession(person.id, provider), person);
    },
    /** Lets the provider's token end after `lifeMs`; a revoked one can't be refreshed. */
    endStorageToken: (who: string, provider: Provider, how?: { lifeMs?: number; isRevoked?: boolean }) =>
      storage.endToken(idOf(who), provider, how),
    /** Replaces what goes wrong with a person's preparations; {} ends it. */
    setPreparationFault: (who: string, fault: PreparationFault) =>
      void cloud.preparations.faults.set(idOf(who), fault),
    /** The comments that a review tool keeps on a file, in the order of the film. */
    listNotes: (provider: AnnotationProvider, fileId: string) => cloud.notes.list(provider, fileId),
    /** Delivers each drawing twice to the page that saves it, or gives viewers an SVG for every image. */
    setNoteFaults: (faults: Partial<typeof cloud.noteRelay.faults>) =>
      void Object.assign(cloud.noteRelay.faults, faults),
    /** Every video file of a provider. */
    listStorageFiles: (provider: Provider) => cloud.trees.files(provider),
    /** The folder whose files appear in "Your files" of the provider. */
    storageFolder: (provider: Provider) => cloud.trees.folderOf(provider),
  };
}
