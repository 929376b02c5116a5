// The requests and events between pages and backend. Each subject has a file of its own, beside this one or
// in its feature's folder. That file adds its requests and events to the two interfaces below, and has the
// types of their data.

// For each request: its payload and its reply. The payload is `null` if the request has none.
export interface Requests {}

// For each event: its value. Every window receives all events.
export interface Events {}

export type Ok = { ok: boolean };
// A request that concerns one server names its connection; without one the backend takes the active tab.
export type OnServer<T = object> = T & { connectionId?: string };

// What a page may ask of its own window.
export interface WindowCommands {
  'plugin:window|minimize': null;
  'plugin:window|toggle_maximize': null;
  'plugin:window|close': null;
  'plugin:window|unminimize': null;
  'plugin:window|set_focus': null;
  'plugin:window|start_dragging': null;
}
