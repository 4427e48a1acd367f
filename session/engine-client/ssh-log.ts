/** Logs a failure of the call and passes it on. */
export async function logged<Result>(event: string, call: () => Promise<Result>): Promise<Result> {
  try {
    return await call();
  } catch (error) {
    console.error(`[VelmoraSSH] ${event}`, error);
    throw error;
  }
}
