// What pages and backend say to each other. Each family of channels has a file of its own, beside this one or in its
// feature's folder: it adds its requests and events to these two and has the shapes that travel with them.

// Channel, payload, reply. A channel without payload has `null` there.
export interface Requests {}

// The one value of each event. Every window gets all of them.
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
