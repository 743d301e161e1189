/** Addresses that differ only in letter case or in blanks around them are one. */
export const normalizeEmail = (email: string) => email.trim().toLowerCase();
