// Keys of rooms in read positions and notification levels.
