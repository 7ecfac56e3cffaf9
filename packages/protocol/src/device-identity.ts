/** Hexadecimal digits of the keys that are made of a device's anchor. */
export const MACHINE_KEY_HEX_LENGTH = 32;

const noAnchor = /^(?:[0-]+|f+|unknown|none|null|undefined|uninitialized|default|to-be-filled.*)$/i;

/** Whether a value that a system keeps for a computer tells it from others. */
export function isValidDeviceAnchor(value: string | undefined): value is string {
  return value !== undefined && /^[A-Za-z0-9-]{8,128}$/.test(value) && !noAnchor.test(value);
}

// Services and pages know devices by what is made of this text, so it stays as it is.
export const machineKeyMessage = (platform: string, anchor: string): string =>
  `zundra-machine:v1:${platform}:${anchor}`;
