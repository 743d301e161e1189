import { normalizeEmail } from "../lib/normalizeEmail";

const EMAIL_ADDRESS = /^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$/;

export function emailProblem(email: string): string | undefined {
  const address = normalizeEmail(email);
  if (!address) return "Email is required";
  return EMAIL_ADDRESS.test(address) ? undefined : "Please enter a valid email";
}

export function guestNameProblem(name: string): string | undefined {
  if (!name) return "Username is required";
  if (name.length < 2) return "Username must be at least 2 characters";
  return name.trim() ? undefined : "Username cannot be empty";
}
