// Every event that the back end pushes to pages, with its payload.

// biome-ignore lint/suspicious/noEmptyInterface: areas add their events here
export interface PushEvents {}
