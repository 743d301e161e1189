type LinkOpener = (url: string) => Promise<void>;

let opener: LinkOpener | undefined;

/** For the layer of a meeting client whose embedded view cannot open browser windows. */
export function setHostLinkOpener(next: LinkOpener | undefined): void {
  opener = next;
}

export function hostLinkOpener(): LinkOpener | undefined {
  return opener;
}
