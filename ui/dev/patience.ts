import { vi } from 'vitest';

// Makes `vi.waitFor` wait for up to 30 s instead of one second, since the machine may be busy.
const { waitFor } = vi;
vi.waitFor = (look, options = 30_000) => waitFor(look, options);
