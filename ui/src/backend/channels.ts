// The types of all requests from pages to the backend, and of all events from the backend to pages.
// `Requests` and `Events` are empty here. Each subject, such as chat or files, adds its own requests and
// events to them. It does this in a separate file, beside this one or in its feature's folder.

// For each request: its payload and its reply. The payload is `null` if the request has none.
export interface Requests {}

// For each event: its value. Every window receives all events.
export interface Events {}

export type Ok = { ok: boolean };
// A request about a server contains the id of its connection. If the id is missing, the backend uses the
// active tab.
export type OnServer<T = object> = T & { connectionId?: string };

// The commands that a page can send to its own window.
export interface WindowCommands {
  'plugin:window|minimize': null;
  'plugin:window|toggle_maximize': null;
  'plugin:window|close': null;
  'plugin:window|unminimize': null;
  'plugin:window|set_focus': null;
  'plugin:window|start_dragging': null;
}
