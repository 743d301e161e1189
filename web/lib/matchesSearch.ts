/** Whether a text holds what was typed into a search. Macs store names with letters and accents apart. */
export function matchesSearch(text: string | null | undefined, search: string): boolean {
  return text?.toLowerCase().normalize().includes(search.trim().toLowerCase().normalize()) ?? false;
}
