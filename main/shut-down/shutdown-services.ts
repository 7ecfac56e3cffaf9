/** Something that runs for as long as the program does. */
export interface RunningService {
  stop: () => unknown;
  /** Goes on after a quit that failed. A service without it starts again by itself when it is used. */
  resume?: () => unknown;
}

/**
 * Stops the services one after the other, in their order. When one refuses, the program goes on: those
 * that had stopped are resumed, the last one first.
 */
export async function shutdownServices(services: readonly RunningService[]): Promise<void> {
  const stopped: RunningService[] = [];
  try {
    for (const service of services) {
      stopped.push(service);
      await service.stop();
    }
  } catch (error) {
    await resumeServices(stopped);
    throw error;
  }
}

/** Goes on with services that have stopped, the last one first. */
export async function resumeServices(services: readonly RunningService[]): Promise<void> {
  for (const service of services.toReversed()) {
    try {
      await service.resume?.();
    } catch (error) {
      console.error("A service that had been stopped doesn't start again:", error);
    }
  }
}
