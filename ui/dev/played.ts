import type { Door } from '../src/backend/backend';
import type { Events, Requests } from '../src/backend/channels';

export type Answers = {
  [C in keyof Requests]?: (payload: Requests[C][0]) => Requests[C][1] | Promise<Requests[C][1]>;
};

// A mock backend with scripted data: enough to use every page without the program.
export interface PlayedBackend {
  door: Door;
  calls: { channel: string; payload: unknown }[];
  answers: Answers;
  emit<E extends keyof Events>(event: E, value: Events[E]): void;
}
