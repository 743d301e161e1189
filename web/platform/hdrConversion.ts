/** Other browsers show HDR frames correctly by themselves; these two leave it to the page. */
export function needsOwnHdrConversion(userAgent: string = navigator.userAgent): boolean {
  const agent = userAgent.toLowerCase();
  return agent.includes("android") || /^(?:(?!chrome|crios|fxios).)*safari/.test(agent);
}
