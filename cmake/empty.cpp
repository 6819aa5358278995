// For a folder that has only headers so far.
