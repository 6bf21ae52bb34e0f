/** One console line for socket, token refresh and call events; never give it a token. */
export function logConnectivity(event: string, fields: Record<string, unknown> = {}): void {
  console.info(`[connectivity] ${event} ${JSON.stringify({ at: new Date().toISOString(), ...fields })}`);
}
