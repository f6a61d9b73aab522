// Keys of the query cache. Other modules invalidate by them, so each stands here once, as a typed builder.
