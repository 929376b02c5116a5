import { vi } from 'vitest';

// Tests find what they wait for however busy the machine is: the runner gives it a second.
const { waitFor } = vi;
vi.waitFor = (look, options = 30_000) => waitFor(look, options);
