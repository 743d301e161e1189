export function apiBaseUrl(): string {
  const { hostname, protocol, host } = window.location;
  return hostname === "localhost" ? "/api/v1" : `${protocol}//${host}/api/v1`;
}
