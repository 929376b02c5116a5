declare module '../../backend/channels' {
  interface Requests {
    // Returns the list of public servers. It comes from an external service, and the backend passes it on
    // unchanged.
    'weblist:list-servers': [null, unknown];
  }
}
export {};
